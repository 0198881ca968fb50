/*
 * Checks the usage readers, the search for rollouts, the session's identity and the file holder
 * probe against small made-up inputs. The readers get real files in a temporary home, and their
 * rows mostly go on through sumUsage, so that reading and counting are tested together. The probe
 * runs against real processes on Linux only; for macOS and Windows a fake execute function plays
 * the system's programs, so those cases run on any host.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { makeProject } from '#test/driver/fixture.ts';
import { codexRolloutCandidates, codexThreadRollouts, dayFolders } from './codex-rollouts.ts';
import { createFileHolderProbe } from './holders/probe.ts';
import { processTree } from '../../../platform/process/descendants.ts';
import { nativeProviderSessionIdentity } from './profiles.ts';
import { claudeRows, codexRows, copilotRows, zuzuRows } from './providers.ts';
import { sumUsage } from './rows.ts';

const ID = '01a2b468-7e10-7592-98d6-8892dbb137a6';
/**
 * A null until sets no upper bound.
 */
const ALL = { since: 0, until: null };
/**
 * Rows end in CRLF, so the readers must cope with the carriage return.
 */
const lines = (...rows: readonly object[]): string => rows.map((row) => `${JSON.stringify(row)}\r\n`).join('');

function homeWith(path: string, text: string): string {
  return makeProject({ [path]: text });
}

describe('the records of', () => {
  it('Claude count one message once', async () => {
    const row = (id: string, output: number, timestamp: string) => ({
      type: 'assistant',
      sessionId: ID,
      timestamp,
      message: { id, model: 'm', usage: { input_tokens: 10, output_tokens: output, cache_read_input_tokens: 2 } },
    });
    // Two records of message 'a', one of another session, and one whose time can't be parsed. The
    // last does become a row, but its time is NaN, which fails both comparisons of the window in
    // sumUsage.
    const text = lines(
      row('a', 1, '2026-01-01T00:00:01Z'),
      row('a', 5, '2026-01-01T00:00:02Z'),
      { ...row('b', 9, '2026-01-01T00:00:03Z'), sessionId: 'other' },
      row('c', 7, 'no time'),
    );
    // The folder is what '/work/my.app' turns into. The added last line contains the marker, so it
    // gets as far as the parser and has to be passed over there.
    const home = homeWith(`.claude/projects/-work-my-app/${ID}.jsonl`, `${text}"usage" but no JSON\n`);
    const rows = (await claudeRows(home, '/work/my.app', ID))!;
    // The later record of 'a' replaces the earlier: output is 5 and not 6, input 10 and not 20.
    expect(sumUsage(rows, ALL)).toEqual({
      inputTokens: 10,
      outputTokens: 5,
      cacheReadTokens: 2,
      cacheWriteTokens: 0,
      modelId: 'm',
      messages: 1,
    });
    // Both bounds are inclusive. The window is applied before the keys are, so one that ends at
    // the first record still counts that record with its output of 1, though a later one exists.
    const [first, second] = [Date.UTC(2026, 0, 1, 0, 0, 1), Date.UTC(2026, 0, 1, 0, 0, 2)];
    expect(sumUsage(rows, { since: first, until: first }).outputTokens).toBe(1);
    expect(sumUsage(rows, { since: second + 1, until: null }).messages).toBe(0);
    expect([await claudeRows(home, 'relative', ID), await claudeRows(home, '/work', '../x')]).toEqual([null, null]);
  });

  it('Copilot count its caches apart', async () => {
    // The caches add up to 6, more than the input of 5, so the input must stop at 0 and not turn
    // negative.
    const usage = { inputTokens: 5, outputTokens: 3, cacheReadTokens: 4, cacheWriteTokens: 2 };
    const row = { type: 'session.usage_record', timestamp: '2026-01-01T00:00:00Z', data: { apiCallId: 'x', usage } };
    // The same row twice shares its apiCallId and so counts as one message.
    const home = homeWith(`.copilot/session-state/${ID}/events.jsonl`, lines(row, row));
    expect(sumUsage((await copilotRows(home, ID))!, ALL)).toMatchObject({
      inputTokens: 0,
      outputTokens: 3,
      messages: 1,
    });
  });

  it('Zuzu are those of all its agents', async () => {
    const row = { type: 'usage.record', time: 5, model: 'm', usage: { inputOther: 3, output: 2 } };
    const home = homeWith(`.zuzu-code/sessions/wd_b/s1/agents/main/wire.jsonl`, lines(row));
    // Equal to the main agent's row, yet both count: 3 + 3 input in 2 messages.
    writeIn(home, `.zuzu-code/sessions/wd_b/s1/agents/helper/wire.jsonl`, lines(row));
    // Creates the session's folder without an agents folder in it. This sets the empty list for
    // 's2' apart from the null for 's3', which doesn't exist.
    writeIn(home, `.zuzu-code/sessions/wd_b/s2/notes`, '');
    expect(sumUsage((await zuzuRows(home, 's1'))!, ALL)).toMatchObject({ inputTokens: 6, messages: 2 });
    expect([await zuzuRows(home, 's2'), await zuzuRows(home, 's3'), await zuzuRows(home, '..')]).toEqual([
      [],
      null,
      null,
    ]);
  });

  it('Codex are what its totals grew by, also after it was started anew', async () => {
    const totals = (input: number, output: number, cached: number) => ({
      type: 'event_msg',
      timestamp: '2026-01-01T00:00:00Z',
      payload: {
        type: 'token_count',
        info: { total_token_usage: { input_tokens: input, output_tokens: output, cached_input_tokens: cached } },
      },
    });
    const model = { type: 'turn_context', payload: { model: 'm2' } };
    // The first totals give 100 - 40 = 60 fresh input, and the repeated ones no row. Then 30 is
    // below 100, so counting starts from zero again and the whole 30 is a row. The model is named
    // only after the first row, which keeps null.
    const file = join(
      makeProject({ r: lines(totals(100, 10, 40), totals(100, 10, 40), model, totals(30, 5, 0)) }),
      'r',
    );
    expect(await codexRows(file)).toMatchObject([
      { input: 60, output: 10, cacheRead: 40, model: null },
      { input: 30, output: 5, cacheRead: 0, model: 'm2' },
    ]);
  });
});

it('finds the rollouts of a thread, and the latest ones, by day', async () => {
  // Noon in local time keeps the days clear of midnight.
  const now = new Date(2026, 2, 2, 12).getTime();
  const home = makeProject();
  const folders = dayFolders(home, now - 2 * 86_400_000, now);
  // Newest first. The span begins on 28 February, and the day before it is included as well.
  expect(folders.map((folder) => folder.slice(-10))).toEqual(['2026/03/02', '2026/03/01', '2026/02/28', '2026/02/27']);
  // The id is in upper case in one name, so the search by thread must ignore case.
  const names = [`rollout-2026-03-02T10-00-00-${ID.toUpperCase()}.jsonl`, `rollout-2026-03-01T10-00-00-${ID}.jsonl`];
  for (const [index, name] of names.entries()) {
    mkdirSync(folders[index]!, { recursive: true });
    const file = join(folders[index]!, name);
    writeFileSync(file, '');
    // The file in the older day's folder gets the later change time, by one second. The order
    // expected below can thus come only from the change time, not from the day. utimes takes
    // seconds, hence the division.
    utimesSync(file, now / 1000 + index, now / 1000 + index);
  }
  // Has the right extension but not a rollout's name, so it must not be found.
  writeFileSync(join(folders[0]!, 'notes.jsonl'), '');
  const files = names.map((name, index) => join(folders[index]!, name));
  // Both ends of the span are the same moment, and still the rollout of the day before is found.
  expect(await codexRolloutCandidates(now, now, home)).toEqual([files[1], files[0]]);
  expect(await codexThreadRollouts(ID, now, now, home)).toEqual([files[1], files[0]]);
  expect(await codexThreadRollouts('x', now, now, home)).toEqual([]);
});

// For claude the id comes from the goal, where a space or a further colon spoils the match. For
// codex the goal's 'any' is ignored and the id is taken from a measurement, in lower case. It
// needs a colon and some text after the id, so the two sources that lack these give null.
it.each([
  ['claude', ID, [], ID],
  ['claude', 'a b', [], null],
  ['claude', `${ID}:x`, [], null],
  ['codex', 'any', [{ sourceId: `native-session:CODEX:${ID.toUpperCase()}:turn` }], ID],
  ['codex', 'any', [{ sourceId: `native-session:codex:${ID}` }, {}], null],
  ['codex', 'any', [{ sourceId: `native-session:codex:${ID}:` }], null],
  ['nobody', ID, [], null],
])('knows the session %s:%s by %j as %s', (provider, session, measurements, expected) => {
  const goalRef = { kind: 'native-session', id: `${provider}:native-session:${session}` };
  const identity = nativeProviderSessionIdentity({ kind: 'native-session', goalRef }, measurements);
  expect(identity?.sessionId ?? null).toBe(expected);
  // The same goal under another kind of task names no session, whatever was measured.
  expect(nativeProviderSessionIdentity({ kind: 'other', goalRef }, measurements)).toBeNull();
});

describe('who holds a file', () => {
  it.runIf(process.platform === 'linux')('is found among all that a process started', async () => {
    const folder = makeProject({ held: '', free: '' });
    const [held, free] = [join(folder, 'held'), join(folder, 'free')];
    // The inner shell opens the file as descriptor 3 and then becomes sleep, which keeps it open.
    // The outer shell only waits, so the holder is a child of the process that the probe is asked
    // about.
    const child = spawn('sh', ['-c', `sh -c 'exec 3<"${held}"; echo ready; exec sleep 60' & wait`], {
      stdio: ['ignore', 'pipe', 'ignore'],
      detached: true,
    });
    // A negative id signals the whole process group. Being detached gave the child a group of its
    // own, so sleep ends with it and the test runner is spared.
    onTestFinished(() => void process.kill(-child.pid!, 'SIGKILL'));
    // The shell prints only after it has opened the file, so from here on the file is held.
    await once(child.stdout, 'data');
    // On Linux the probe doesn't use execute, so an empty mock is enough.
    const probe = createFileHolderProbe(vi.fn());
    expect(await probe(child.pid!, ['relative', free, held])).toBe(held);
    expect(await probe(child.pid!, [free])).toBeNull();
    for (const root of [0, -1, 1.5]) expect(await probe(root, [held])).toBeNull();
  });

  it('is read from what the other systems say', async () => {
    // Process 6 is a child of 5 and 7 is not, so the second program must be asked about 5 and 6
    // alone. Its exit code of 1 must not discard the output, and '/other' is no candidate.
    const mac = createFileHolderProbe(async (program, argv) => {
      if (program === '/bin/ps') return { code: 0, stdout: '  5 1\n  6 5\n  7 1\n', stderr: '' };
      expect(argv.at(-1)).toBe('5,6');
      return { code: 1, stdout: 'p6\nn/a/b\nn/other\n', stderr: '' };
    }, 'darwin');
    expect(await mac(5, ['/a/c', '/a/b'])).toBe('/a/b');

    // The fake reads this variable at each call, so the cases below only assign a new answer.
    // Process 6 belongs to 5 and uses the second file; 7 is outside the tree.
    let answer: unknown = {
      parents: [
        [0, 0],
        [6, 5],
      ],
      users: [7, 6],
    };
    const windows = createFileHolderProbe(async (program, _argv, options) => {
      expect(program).toMatch(/powershell\.exe$/);
      // Shows that the relative 'x' was dropped before the script got the list, which keeps the
      // indexes of users in step.
      const files = Buffer.from(options!.env!['VORN_HOLDER_FILES']!, 'base64').toString();
      expect(JSON.parse(files)).toEqual(['C:\\a', 'C:\\b']);
      return { code: 0, stdout: typeof answer === 'string' ? answer : JSON.stringify(answer), stderr: '' };
    }, 'win32');
    expect(await windows(5, ['C:\\a', 'x', 'C:\\b'])).toBe('C:\\b');
    // Here the only pair has lost its outer list, while the users kept theirs.
    answer = { parents: [6, 5], users: [[], [6]] };
    expect(await windows(5, ['C:\\a', 'C:\\b'])).toBe('C:\\b');
    // The loop assigns to answer itself. The first text fails to parse, the second is valid JSON
    // but two bytes over the limit, and the third lacks both lists.
    for (answer of ['no JSON', `{}${' '.repeat(1024 * 1024)}`, {}])
      expect(await windows(5, ['C:\\a', 'C:\\b'])).toBeNull();
  });

  // The map leads from child to parent: 2 is under 1, 3 under 2, and 1 under 3 again. The walk
  // must end after visiting each once. 4 is its own parent and stays outside.
  it('follows no circle', () => {
    expect([
      ...processTree(
        1,
        new Map([
          [1, 3],
          [2, 1],
          [3, 2],
          [4, 4],
        ]),
      ),
    ]).toEqual([1, 2, 3]);
  });
});

/**
 * Adds a file to a home that already exists, creating the folders on the way.
 */
function writeIn(folder: string, path: string, text: string): void {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text);
}
