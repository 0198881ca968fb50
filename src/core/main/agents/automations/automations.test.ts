/*
 * Follows an automation from text to scheduled task. A schedule line is parsed, a document of
 * header and prompt becomes a definition with a digest, the catalogue lists the documents of a
 * project and a personal folder, and declarations turn definitions and wake-ups into tasks.
 * `documentOf` supplies a sound document that the cases change where they need to. The last cases
 * try the guards for records that pass between host and window.
 */
import { hash } from 'node:crypto';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';

import { describe, expect, it } from 'vitest';

import { AGENT_AUTOMATION_LIMITS as LIMITS } from '#contracts/plugin-api/agents/automations/limits.ts';
import {
  isAgentAutomation,
  isAutomationSessionIdentity,
  isAutomationTaskResult,
  isScheduleWakeupInput,
} from '#contracts/plugin-api/agents/automations/records.ts';
import { parseAgentAutomationSchedule } from '#contracts/plugin-api/agents/automations/schedule.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { validScheduleTiming } from '../../scheduling/calendar-timing.ts';
import { readAgentAutomationCatalog } from './catalogue.ts';
import { automationScheduleDeclaration, wakeupScheduleDeclaration } from './declarations.ts';
import { parseAgentAutomation } from './document.ts';

/**
 * The tools are unsorted with a duplicate, and the output path has a backslash, so that the
 * definition can be seen to normalise both.
 */
const HEADER = {
  schedule: 'Daily 09:30',
  agent: 'sample',
  model: 'large',
  workspace: 'read-only',
  tools: '[b, a, b]',
  output: 'reports\\daily.md',
};
/** A header value of null leaves its line out. */
function documentOf(changes: Record<string, string | null> = {}, body = '\nSum up the day.\n'): string {
  // A changed key keeps its place and a new one goes to the end. A value that contains a line
  // break adds a further header line, which is how the cases below repeat a key.
  const lines = Object.entries({ ...HEADER, ...changes }).filter(([, value]) => value !== null);
  return `---\n${lines.map(([key, value]) => `${key}: ${value}\n`).join('')}---\n${body}`;
}

// Daily and weekday times both carry an interval of 1440 minutes, 24 times 60. A singular
// `minute`, a one-digit hour and 24:00 are refused, not corrected.
it.each([
  ['every 5 minutes', { intervalMinutes: 5 }],
  ['КАЖДЫЕ 2 минуты', { intervalMinutes: 2 }],
  [' Daily 09:30 ', { intervalMinutes: 1440, timing: { kind: 'daily', hour: 9, minute: 30 } }],
  ['будни 07:05', { intervalMinutes: 1440, timing: { kind: 'weekdays', hour: 7, minute: 5 } }],
  ['every 5 minute', null],
  ['every 0 minutes', null],
  ['every 99999 minutes', null],
  ['daily 9:30', null],
  ['weekdays 24:00', null],
  [`daily${' '.repeat(200)}09:30`, null],
])('reads the schedule %j', (text, schedule) => {
  expect(parseAgentAutomationSchedule(text)).toEqual(schedule);
});

describe('a document', () => {
  it('becomes a definition whose digest covers what it says, not how it is laid out', () => {
    const definition = parseAgentAutomation('daily', 'project', documentOf());
    // The digest covers exactly this text, so the order of the keys counts. The title falls back
    // to the id, since the header has none.
    const text =
      '{"id":"daily","scope":"project","title":"daily","schedule":"Daily 09:30","agent":"sample","model":"large",' +
      '"workspaceMode":"read-only","tools":["a","b"],"output":{"kind":"file","path":"reports/daily.md"},' +
      '"prompt":"Sum up the day."}';
    // A label and a zero byte stand before the JSON, so changing the label would change the digest
    // of every definition.
    const digest = `sha256:${hash('sha256', `vorn.agent-automation.v1\0${text}`)}`;
    expect(definition).toEqual({ ...JSON.parse(text), digest });
    expect(isAgentAutomation(definition)).toBe(true);

    // Windows line ends, blank lines and the space before the prompt are gone before the digest is
    // taken.
    const windowsLines = documentOf({}, '\n\n Sum up the day.').replaceAll('\n', '\r\n');
    expect(parseAgentAutomation('daily', 'project', windowsLines).digest).toBe(digest);
    // The schedule is digested as written: `daily 09:30` names the same time as `Daily 09:30` but
    // gives another digest.
    const otherCase = documentOf({ schedule: 'daily 09:30' });
    expect(parseAgentAutomation('daily', 'project', otherCase).digest).not.toBe(digest);
  });

  it('names a tracker or the knowledge base as its output', () => {
    const outputOf = (output: string) => parseAgentAutomation('a', 'personal', documentOf({ output })).output;
    expect(outputOf('{ epicId: E1, title: Day, kind: tracker }')).toEqual({
      kind: 'tracker',
      title: 'Day',
      epicId: 'E1',
    });
    expect(outputOf('{ kind: tracker, title: Day, epicId: "" }')).toEqual({ kind: 'tracker', title: 'Day' });
    expect(outputOf('{ kind: knowledge, title: Day }')).toEqual({ kind: 'knowledge', title: 'Day' });
  });

  // The thrown code tells which part was refused. 'я' takes two bytes in UTF-8, so `promptBytes /
  // 2 + 1` of them exceed the limit by two bytes with only about half as many characters.
  it.each([
    ['automation_frontmatter_missing', `\uFEFF${documentOf()}`],
    ['automation_frontmatter_missing', '---\ntitle: x\n'],
    ['automation_frontmatter_invalid', documentOf({ title: 'x\n%TAG ! tag:x' })],
    ['automation_frontmatter_invalid', documentOf({ title: 'x\ntitle: y' })],
    ['automation_frontmatter_invalid', documentOf({ title: '!other x' })],
    ['automation_frontmatter_invalid', documentOf({ owner: 'x' })],
    ['automation_frontmatter_invalid', documentOf({ agent: null })],
    ['automation_frontmatter_invalid', '---\n---\nPrompt'],
    ['automation_workspace_ambiguous', documentOf({ workspaceMode: 'read-only' })],
    ['automation_workspace_mode_not_enforceable', documentOf({ workspace: null })],
    ['automation_workspace_mode_not_enforceable', documentOf({ workspace: 'direct' })],
    ['automation_schedule_invalid', documentOf({ schedule: 'daily 9:30' })],
    ['automation_tools_invalid', documentOf({ tools: '[a b]' })],
    ['automation_prompt_invalid', documentOf({}, ' \n')],
    ['automation_prompt_invalid', documentOf({}, 'я'.repeat(LIMITS.promptBytes / 2 + 1))],
    ['automation_output_invalid', documentOf({ output: null })],
    ['automation_output_invalid', documentOf({ output: '/tmp/x' })],
    ['automation_output_invalid', documentOf({ output: '\\tmp\\x' })],
    ['automation_output_invalid', documentOf({ output: 'C:\\x' })],
    ['automation_output_invalid', documentOf({ output: 'a\\..\\b' })],
    ['automation_output_invalid', documentOf({ output: 'a//b' })],
    ['automation_output_invalid', documentOf({ output: '{ kind: file, path: x, title: y }' })],
    ['automation_output_invalid', documentOf({ output: '{ kind: knowledge, title: x, epicId: "" }' })],
  ])('is refused with %s', (code, source) => {
    // An Error given to `toThrow` demands that the whole message match, where a string would
    // accept a part of it.
    expect(() => parseAgentAutomation('daily', 'project', source)).toThrow(new Error(code));
  });
});

describe('the catalogue', () => {
  function folders() {
    const base = temporaryFolder();
    const [root, personal] = [path.join(base, 'project'), path.join(base, 'personal')];
    const automations = path.join(root, '.vorn', 'automations');
    // Only the project root is made here. The automation folders appear with the first `write`
    // into them.
    mkdirSync(root);
    const write = (folder: string, name: string, text = documentOf()): void => {
      mkdirSync(folder, { recursive: true });
      writeFileSync(path.join(folder, name), text);
    };
    const list = async () => {
      const entries = await readAgentAutomationCatalog('key', root, personal);
      return entries.map(({ key, view }) => [key, view.title, view.reason ?? view.status]);
    };
    return { base, root, personal, automations, write, list };
  }

  it('lists both folders, each faulty file with its reason', async () => {
    const { base, automations, personal, write, list } = folders();
    // Neither folder exists yet, which has to give an empty list and no error.
    expect(await list()).toEqual([]);

    write(automations, 'b.md', documentOf({ title: 'Second' }));
    write(automations, 'a.md');
    write(automations, 'notes.txt');
    // The header is sound and its title is still shown; the capital letter in the file name is
    // what sets this one apart.
    write(automations, 'Daily.md', documentOf({ title: '"My day"' }));
    // The body alone fills the limit, so the header takes the file over it.
    write(automations, 'large.md', documentOf({}, 'x'.repeat(LIMITS.fileBytes)));
    // `documentOf` writes the agent before the model, which would put the alias ahead of its
    // anchor. The swap makes the alias resolvable, so the refusal is not about an undefined name.
    write(
      automations,
      'alias.md',
      documentOf({ model: '&m large', agent: '*m' }).replace(
        'agent: *m\nmodel: &m large',
        'model: &m large\nagent: *m',
      ),
    );
    mkdirSync(path.join(automations, 'folder.md'));
    write(base, 'outside.md');
    symlinkSync(path.join(base, 'outside.md'), path.join(automations, 'link.md'));
    write(personal, 'a.md');
    // Project entries come before personal ones. Within a folder case does not decide the order,
    // so `Daily` stands between `b` and `folder`.
    expect(await list()).toEqual([
      ['key:project:a', 'a', 'disabled'],
      ['key:project:alias', 'alias', 'automation_file_unreadable'],
      ['key:project:b', 'Second', 'disabled'],
      ['key:project:Daily', 'My day', 'automation_file_invalid'],
      ['key:project:folder', 'folder', 'automation_file_not_regular'],
      ['key:project:large', 'large', 'automation_file_unreadable'],
      ['key:project:link', 'link', 'automation_file_not_regular'],
      ['key:personal:a', 'a', 'disabled'],
    ]);
  });

  it('reads nothing through a folder that is a link out of the project', async () => {
    const { base, root, write, list } = folders();
    write(path.join(base, 'elsewhere', 'automations'), 'a.md', documentOf({ title: 'Secret' }));
    // The link is the `.vorn` folder, while the file inside is an ordinary one. The entry is
    // titled `a` and not `Secret`, so nothing of the document's content shows.
    symlinkSync(path.join(base, 'elsewhere'), path.join(root, '.vorn'));
    expect(await list()).toEqual([['key:project:a', 'a', 'automation_path_outside_scope']]);
  });

  it('reads none of a folder that holds too many', async () => {
    const { automations, personal, write, list } = folders();
    // `<=` writes one file more than the limit. A single entry then stands for the whole folder,
    // and the personal folder is still listed.
    for (let file = 0; file <= LIMITS.filesPerScope; file += 1) write(automations, `a${file}.md`);
    write(personal, 'a.md');
    expect(await list()).toEqual([
      ['key:project:budget', expect.any(String), 'automation_catalog_budget'],
      ['key:personal:a', 'a', 'disabled'],
    ]);
  });
});

it('declares automations and wake-ups as tasks of the project', () => {
  const definition = parseAgentAutomation('daily', 'personal', documentOf());
  const daily = automationScheduleDeclaration('key:personal:daily', definition);
  // The definition is personal, yet its task belongs to the project. A daily time leaves no choice
  // of interval, so all three bounds are 1440.
  expect(daily).toMatchObject({
    scope: 'project',
    taskId: expect.stringMatching(/^automation-/),
    declarationDigest: definition.digest,
    intervalMinutes: { min: 1440, suggested: 1440, max: 1440 },
    timing: { kind: 'daily', hour: 9, minute: 30 },
  });
  // The same definition under another key gets another task id, so the project and personal
  // `daily` can stand side by side.
  expect(automationScheduleDeclaration('key:project:daily', definition).taskId).not.toBe(daily.taskId);
  const interval = automationScheduleDeclaration('key', { ...definition, schedule: 'every 5 minutes' });
  expect(interval).not.toHaveProperty('timing');

  const wakeup = { id: 'wakeup-1', taskId: 't', projectKey: 'key', atMs: 5, reason: 'r', prompt: 'p' };
  const declared = wakeupScheduleDeclaration(wakeup);
  // The wake-up's own id becomes the task id; its `taskId`, `t`, does not.
  expect(declared).toMatchObject({ taskId: 'wakeup-1', timing: { kind: 'once', atMs: 5 } });
  expect(validScheduleTiming(declared.timing)).toBe(true);
  expect(wakeupScheduleDeclaration({ ...wakeup, prompt: 'q' }).declarationDigest).not.toBe(declared.declarationDigest);
});

describe('what passes between host and window', () => {
  const result = { taskId: 't:1', text: '', revision: 0, outcome: 'succeeded' };
  const session = { ownerId: 'o', projectKey: 'p', taskId: 't', attemptId: 'a', generation: 1 };
  const wakeup = { delaySeconds: LIMITS.minWakeupSeconds, reason: 'r', prompt: 'p' };
  // An unknown field is enough for a refusal. The long text is 524,289 letters but 1,048,578 bytes
  // in UTF-8.
  it.each([
    [
      isAutomationTaskResult,
      result,
      [{ code: 'Bad' }, { revision: -1 }, { more: 1 }, { text: 'я'.repeat(2 ** 19 + 1) }],
    ],
    [isAutomationSessionIdentity, session, [{ generation: 0 }, { more: 1 }, { taskId: undefined }]],
    [isScheduleWakeupInput, wakeup, [{ delaySeconds: 0 }, { reason: ' ' }, { prompt: 'я'.repeat(LIMITS.promptBytes) }]],
  ])('is checked by %o', (check, sound, faults) => {
    // The sound record has to pass first, since each fault is laid over it and must alone cause
    // the refusal.
    expect(check(sound)).toBe(true);
    for (const fault of faults) expect(check({ ...sound, ...fault })).toBe(false);
  });
});
