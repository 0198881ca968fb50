/** What plugins may do in the whole application, whom their faults hold up, and what is left of them afterwards. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { DEFAULT_COMMAND_TIMEOUT_MS } from '#core/renderer/plugin-host/workers/runtime/limits.ts';
import { pressLast } from '#shell/testing/press-last.ts';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeFolder, makeProject } from '../driver/fixture.ts';
import { cardOf, openPlugins, switchPlugin } from '../driver/plugins.ts';
import { endingWith, startOnce } from '../driver/start-once.ts';
import { bundleSamplePlugin } from './bundle.ts';

const SLOWLY = { timeout: 60_000 };

type Bridged = { readonly vorn: HostApi };

const ERRANDS = 'sample.errands';
const PRIVATE = 'sample.private';
const TABLES = ['a.csv', 'b.csv', 'c.csv'];
/**
 * Each table's only cell text names its file, so a test can tell whose content a tab shows.
 */
const FILES = {
  'open.txt': 'one\ntwo\n',
  'closed.txt': 'closed\n',
  ...Object.fromEntries(TABLES.map((name) => [name, `In ${name},1\n`])),
};

const provides = (name: string) => ({ services: { provides: [{ name, version: 1 }] } });
const requires = (name: string, selection: 'single' | 'user') => ({
  services: { requires: [{ name, version: 1, selection }] },
});
/**
 * Both providers of the crew share this; they start when somebody needs the service, not with the
 * application.
 */
const provider = { ...provides('sample.tides'), activationEvents: ['onService:sample.tides'] };

/** Some misbehave, and the others show that they get on nevertheless. */
const FAULTY: Record<string, Partial<PluginManifest>> = {
  thrower: provides('sample.winds'),
  follower: requires('sample.winds', 'single'),
  sleeper: {},
  spinner: {},
  other: {},
  reader: { activationEvents: ['onFileType:txt'] },
};
/**
 * Two plugins provide the same service and the consumer leaves the selection to the user, which is
 * what brings up the question.
 */
const SOUND: Record<string, Partial<PluginManifest>> = {
  first: provider,
  second: provider,
  consumer: {
    ...requires('sample.tides', 'user'),
    activationEvents: ['onCommand:crew.go'],
    contributes: {
      commands: [{ id: 'crew.go', title: { literal: 'Sample: Go' } }],
      statusBar: [{ id: 'go', text: { literal: 'Go' }, command: 'crew.go' }],
    },
  },
};

/**
 * The tests share this one application, so each finds the files, tabs and running plugins that the
 * earlier ones left.
 */
const running = startOnce(async () => {
  const bundled = async (name: string, changes?: Partial<PluginManifest>): Promise<string> =>
    (await bundleSamplePlugin(name, makeFolder(), changes)).folder;
  // The whole crew is one sample under different ids: `follower` becomes "sample.follower" with
  // the name "The follower".
  const crew = Object.entries({ ...FAULTY, ...SOUND }).map(([name, changes]) =>
    bundled('crew', { id: `sample.${name}`, name: { literal: `The ${name}` }, ...changes }),
  );
  const folder = makeFolder(FILES);
  // The crew, `almanac` and `commands` are built in. The errands are installed, twice: once as
  // bundled, and once under another id with the private files as the only capability.
  const application = await startApplication({
    folder,
    builtinPackages: await Promise.all([...crew, bundled('almanac'), bundled('commands')]),
    installedPackages: await Promise.all([
      bundled('errands'),
      bundled('errands', { id: PRIVATE, capabilities: ['files-private'] }),
    ]),
  });
  return { application, folder, [Symbol.asyncDispose]: endingWith(application, folder) };
});

/** What these plugins of the crew say in the status bar. */
const linesOf = (page: Page, crew: object) => async () => {
  // Returns a function, so that a poll can read the lines again. A line belongs to the crew if its
  // first word is a key, as in "spinner runs"; sorting makes the order of starting irrelevant.
  const lines = await page.locator('#status-plugins .status-item').allTextContents();
  return lines.filter((line) => line.split(' ')[0]! in crew).toSorted();
};

test('a plugin that throws, hangs or spins holds up only its consumer', async () => {
  const { application } = await running();
  const { page } = application;
  const lines = linesOf(page, FAULTY);
  // The thrower and the sleeper don't get to say that they run, and the follower needs the
  // thrower's service. The reader still waits for a text file.
  await expect.poll(lines, SLOWLY).toEqual(['other runs', 'spinner runs']);
  await page.locator('.status-notice', { hasText: 'The thrower throws' }).waitFor();
  // This is the reader's activation event, so it must start now, in spite of the others.
  await new Editing(application).open('open.txt');
  await expect.poll(lines, SLOWLY).toEqual(['other runs', 'reader runs', 'spinner runs']);
  await openPlugins(application);
  await cardOf(application, 'sample.thrower').filter({ hasText: 'The thrower throws' }).waitFor();
  await application.takePicture('plugin-failed');
}, 240_000);

test('three files that are opened while their handler starts all get a tab', async () => {
  const { application } = await running();
  const { page } = application;
  // The script below doesn't wait for rows; one that is missing would be skipped silently.
  for (const name of TABLES) await page.getByRole('treeitem', { name }).waitFor();
  // In one turn, so that the plugin can't have started in between.
  await page.evaluate(`for (const row of document.querySelectorAll('[role=treeitem]'))
    if (row.textContent.endsWith('.csv'))
      for (const [type, detail] of [['click', 1], ['click', 2], ['dblclick', 2]])
        row.dispatchEvent(new MouseEvent(type, { bubbles: true, detail }));`);
  // The cell's text comes from the file itself, so each tab must show its own table and not merely
  // exist.
  for (const name of TABLES) {
    await new Editing(application).tab(name).click();
    await page.locator('.plugin-file-view td', { hasText: `In ${name}` }).waitFor();
  }
}, 240_000);

test('a consumer’s command asks which provider, then runs; a second window doesn’t ask', async () => {
  const { application } = await running();
  const { page } = application;
  const go = (window: Page) => window.locator('#status-plugins').getByText('Go', { exact: true }).click();
  // The consumer's own item reads just "Go", so that word has to be a key too, or `linesOf` would
  // drop it.
  const crew = { Go: 'the consumer’s item', ...SOUND };
  // Sorted by character code, the capital comes first. "first runs" must be absent: only the
  // chosen provider starts.
  const ran = ['Go', 'consumer ran crew.go', 'second runs'];
  await go(page);
  await page.locator('.app-modal').getByText('The second').waitFor();
  await application.takePicture('plugin-provider-choice');
  await page.locator('.app-modal').getByText('The second').click();
  await expect.poll(linesOf(page, crew), SLOWLY).toEqual(ran);

  // Disposed of at the end of the test, so the second window doesn't stay for the tests that
  // follow.
  await using other = await application.startAnother();
  // Nobody answers a dialog here. If this window asked as well, the command would not run and the
  // poll would time out.
  await go(other.page);
  await expect.poll(linesOf(other.page, crew), SLOWLY).toEqual(ran);
}, 240_000);

/** What a person does with the plugin, which is off at first. */
async function errandsOf(plugin: string) {
  const { application, folder } = await running();
  const { page } = application;
  const editing = new Editing(application);
  const dialog = page.locator('.app-modal');
  const switchTo = (isOn: boolean) => switchPlugin(application, plugin, isOn);
  // Hands the plugin a list of calls, each a method with its arguments, by way of its dialog, and
  // returns its report. The answers are in the order of the calls, and a refused call answers with
  // a text.
  async function run(errands: readonly unknown[][], thinkingMs = 0) {
    await page.getByText('No errand yet').waitFor();
    await editing.run('Sample: Run errands');
    await dialog.locator('input').fill(JSON.stringify(errands));
    // The dialog stays open meanwhile, as if the person were still thinking.
    await pause(thinkingMs);
    await page.keyboard.press('Enter');
    const report = await dialog.getByText('"answers"').textContent();
    // The report has to be read before this closes the dialog.
    await dialog.getByRole('button', { name: 'Continue' }).click();
    return JSON.parse(report!) as { answers: unknown[]; path: string | null; mirror: string };
  }
  // With an empty name, `pathOf` gives the folder itself.
  return { application, page, editing, switchTo, run, pathOf: (name: string) => join(folder, name) };
}

test('private files give no right to an open one; a dialog outlasts the command’s time, silent commands don’t', async () => {
  const { application, page, editing, switchTo, run, pathOf } = await errandsOf(PRIVATE);
  // The same text may occur several times or in a hidden tab, so only the first visible one
  // counts.
  const shown = (text: string) => page.getByText(text).filter({ visible: true }).first();
  const path = pathOf('open.txt');
  await openPlugins(application);
  await editing.run('Sample: Fail');
  await shown('The sample fails on purpose').waitFor(SLOWLY);
  await editing.open('open.txt');
  await switchTo(true);
  await page.getByText('No errand yet').waitFor(SLOWLY);
  // Exactly three, because the plugin's page is later expected to speak of 3 calls. They aren't
  // answered while the errands run.
  for (let count = 0; count < 3; count++) await editing.run('Sample: Never answer');
  const errands = [
    ['fs.writeText', path, 'taken over\n'],
    ['editor.replaceRangeAt', path, 0, 3, 'ONE'],
    ['storage.getDataRoot'],
  ];
  // Five seconds longer than a command may take by default: the silent commands run out of time,
  // while the one with the open dialog must still return its report.
  const report = await run(errands, DEFAULT_COMMAND_TIMEOUT_MS + 5000);
  // Neither the path nor the text of the open file reaches a plugin that has only private files;
  // its own data root is granted.
  expect(report).toEqual({
    answers: [
      expect.stringContaining('may not use'),
      expect.stringContaining('did not declare'),
      expect.objectContaining({ handle: expect.any(String) }),
    ],
    path: null,
    mirror: '',
  });
  // Neither the disk nor the editor has changed. The editor's text comes without line breaks,
  // hence "onetwo".
  expect([readFileSync(path, 'utf8'), await editing.text.textContent()]).toEqual(['one\ntwo\n', 'onetwo']);

  await editing.tab('Plugins').click();
  await shown('left 3 calls unanswered').waitFor(SLOWLY);
  await application.takePicture('plugin-closed');
  await editing.run('Sample: Greet');
  await shown('Hello from the sample').waitFor();
  // The next test switches on the other copy of the errands, which shows the same texts and has
  // the same command.
  await switchTo(false);
}, 240_000);

// The last one, since it closes the window.
test('an installed plugin works in the editors until its permission is revoked, and leaves nothing behind', async () => {
  const { application, page, editing, switchTo, run, pathOf } = await errandsOf(ERRANDS);
  const path = pathOf('open.txt');
  const range = { start: { line: 0, character: 0 }, end: { line: 0, character: 3 } };
  // Gutter and decorations are registered before anything is set under their ids. The offsets
  // count from the start of "one\ntwo\n": the marker at 2 is in the first line, and the label at 3
  // stands right after "one".
  const marks = [
    ['editor.registerGutter', { id: 'marks', spacer: { text: '◆' } }],
    ['editor.setGutterMarkers', 'marks', path, [{ from: 2, to: 2, text: '◆' }]],
    ['editor.registerDecorations', { id: 'labels' }],
    ['editor.setDecorations', 'labels', path, [{ from: 3, to: 3, kind: 'label', text: 'A label' }]],
    ['problems.publish', path, [{ range, message: 'A problem', severity: 1 }]],
    ['ui.addTitleBarItem', { id: 'own', text: 'An item', icon: 'zap' }],
    ['ui.setCloseGuard', 'still busy'],
  ];
  const pieces = [
    page.locator('.cm-plugin-gutter'),
    ...['A label', 'A problem', 'An item'].map((text) => page.getByText(text, { exact: true })),
  ];
  // One answer for each piece, in the order above: gutter, label, problem and title bar item.
  const shown = () => Promise.all(pieces.map(async (piece) => (await piece.count()) > 0));
  await editing.open('open.txt');
  // Opens the list of problems, where the message of the published one can be seen.
  await editing.run('Problems');
  await switchTo(true);

  // Lies in a project of its own, which the application hasn't opened.
  const outside = join(makeProject({ 'other.txt': 'other\n' }), 'other.txt');
  const first = await run([
    ['fs.writeText', pathOf('closed.txt'), 'written\n'],
    ['fs.writeText', outside, 'written\n'],
    ['terminal.run', 'echo', {}],
    ['exec.run', 'sh', [], pathOf(''), null, 'shell'],
    ['problems.all'],
    ...marks,
  ]);
  expect(first).toMatchObject({ path, mirror: 'one\ntwo\n' });
  const refused = expect.stringContaining('did not declare');
  // Writing inside the folder succeeds and answers null, outside it is refused. Terminal and
  // processes fail for another reason: the plugin never declared them.
  expect(first.answers.slice(0, 4)).toEqual([null, expect.stringContaining('may not use'), refused, refused]);
  expect([pathOf('closed.txt'), outside].map((file) => readFileSync(file, 'utf8'))).toEqual(['written\n', 'other\n']);
  await expect.poll(shown).toEqual([true, true, true, true]);
  await application.takePicture('plugin-marks');
  await switchTo(false);
  await expect.poll(shown).toEqual([false, false, false, false]);

  await switchTo(true);
  // The same ids are registered again, so switching off must have freed them as well as removed
  // what was visible.
  await run(marks);
  await expect.poll(shown).toEqual([true, true, true, true]);
  const { containers } = await page.evaluate(() => (globalThis as unknown as Bridged).vorn.pluginContainerCapacity());
  // A container may hold several plugins, so it is found by the one that it runs. SIGKILL leaves
  // the plugin no chance to tidy up, and yet its marks must go.
  process.kill(containers.find(({ plugins }) => plugins.some(({ pluginId }) => pluginId === ERRANDS))!.pid!, 'SIGKILL');
  await expect.poll(shown).toEqual([false, false, false, false]);
  await switchTo(false);
  // Off and on again brings the plugin back after its process was killed.
  await switchTo(true);
  await run(marks);

  await openPlugins(application);
  await cardOf(application, ERRANDS).getByText('Permissions', { exact: true }).click();
  const permission = page.locator('[data-capability=files-workspace]');
  await permission.getByRole('button', { name: 'Revoke' }).click();
  await permission.getByText('Denied').waitFor();
  await editing.open('open.txt');
  const denied = expect.stringContaining('files-workspace');
  // Without the permission even reading the active document and registering a gutter are refused,
  // and the report holds neither path nor text.
  expect(await run([['editor.replaceRangeAt', path, 0, 3, 'ONE'], ['editor.activeDocument'], marks[0]!])).toEqual({
    answers: [denied, denied, denied],
    path: null,
    mirror: '',
  });
  expect(await shown()).toEqual([false, false, false, false]);

  await editing.tab('Plugins').click();
  await permission.getByRole('button', { name: 'Allow' }).click();
  await application.answer('Allow');
  await permission.getByText('Allowed').waitFor();
  await editing.open('open.txt');
  // Allowed again, the plugin gets the text of the open file once more.
  expect(await run(marks)).toMatchObject({ mirror: 'one\ntwo\n' });

  // This reference is taken before the file is renamed, to be used afterwards.
  const [{ document }] = (await run([['editor.activeDocument']])).answers as [{ document: unknown }];
  await page.getByRole('treeitem', { name: 'open.txt' }).click();
  // F2 acts on the tree's current row, so the file is clicked first and the tree then gets the
  // focus.
  await page.getByRole('tree').first().focus();
  await page.keyboard.press('F2');
  await page.locator('[role=tree] input').fill('moved.txt');
  await page.keyboard.press('Enter');
  await editing.tab('moved.txt').waitFor();
  const moved = await run([
    ['editor.snapshot', document],
    ['editor.replaceRangeAt', path, 0, 3, 'ONE'],
    ['editor.setDecorations', 'labels', pathOf('moved.txt'), [{ from: 0, to: 0, kind: 'label', text: 'Moved' }]],
  ]);
  // After the rename the old reference is invalid and the old path changes nothing, which answers
  // false. The new path works with the "labels" that were registered before.
  expect(moved).toMatchObject({
    answers: [expect.stringContaining('invalid_document_ref'), false, null],
    path: pathOf('moved.txt'),
  });
  await editing.text.getByText('Moved').waitFor();

  // Neither one that still starts nor one that spins at its end keeps the window.
  for (const isOn of [false, true]) await switchPlugin(application, 'sample.sleeper', isOn);
  await expect.poll(linesOf(page, FAULTY), SLOWLY).toContain('spinner runs');
  await application.person.close((await application.person.windows())[0] as string);
  // The text is the one that `marks` set as the close guard, so the guard is still in force after
  // the rename.
  await page.getByText('Errands: still busy').waitFor();
  await pressLast(page.getByRole('button', { name: 'Close anyway' }));
  // The application has to end by itself with code 0, though two plugins don't cooperate.
  expect(await application.ended()).toBe(0);
}, 240_000);
