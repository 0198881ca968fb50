/** What an installed plugin may do in the whole application, and what is left of it afterwards. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { DEFAULT_COMMAND_TIMEOUT_MS } from '#core/renderer/plugin-host/workers/runtime/limits.ts';
import { pressLast } from '#shell/testing/press-last.ts';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeFolder, makeProject } from '../driver/fixture.ts';
import { openPlugins, switchPlugin } from '../driver/plugins.ts';
import { endingWith, startOnce } from '../driver/start-once.ts';
import { bundleSamplePlugin } from './bundle.ts';

const SLOWLY = { timeout: 60_000 };

/**
 * The part of the page's global object that the second test reaches through evaluate.
 */
type Bridged = { readonly vorn: HostApi };

const ERRANDS = 'sample.errands';
const PRIVATE = 'sample.private';
const FILES = { 'open.txt': 'one\ntwo\n', 'closed.txt': 'closed\n' };

/**
 * Both tests share this application, so each starts with what the one before has left: the first
 * must switch its plugin off, and the second may close the window.
 */
const running = startOnce(async () => {
  // The same sample is installed twice. Under this id it declares private files only, so the
  // difference in answers comes from the manifest and not from the code.
  const changes: Partial<PluginManifest> = { id: PRIVATE, capabilities: ['files-private'] };
  const installed = [
    await bundleSamplePlugin('errands', makeFolder()),
    await bundleSamplePlugin('errands', makeFolder(), changes),
  ];
  const { folder: silent } = await bundleSamplePlugin('commands', makeFolder());
  const folder = makeFolder(FILES);
  const application = await startApplication({
    folder,
    installedPackages: installed.map((sample) => sample.folder),
    builtinPackages: [silent],
  });
  return { application, folder, [Symbol.asyncDispose]: endingWith(application, folder) };
});

/** What a person does with the plugin, which is off at first. */
async function errandsOf(plugin: string) {
  const { application, folder } = await running();
  const { page } = application;
  const editing = new Editing(application);
  const dialog = page.locator('.app-modal');
  const switchTo = (isOn: boolean) => switchPlugin(application, plugin, isOn);
  // Hands the errands over as JSON in the plugin's own dialog and reads the report from the same
  // place. Answers come in the order of the errands, and a refused one has its message as the
  // answer.
  async function run(errands: readonly unknown[][], thinkingMs = 0) {
    // The plugin shows this text once it runs; before that its command could not be counted on.
    await page.getByText('No errand yet').waitFor();
    await editing.run('Sample: Run errands');
    await dialog.locator('input').fill(JSON.stringify(errands));
    // Keeps the dialog open without an answer, as a person who hesitates would.
    await pause(thinkingMs);
    await page.keyboard.press('Enter');
    // Read before the button is pressed, since the report is part of the dialog.
    const report = await dialog.getByText('"answers"').textContent();
    await dialog.getByRole('button', { name: 'Continue' }).click();
    return JSON.parse(report!) as { answers: unknown[]; path: string | null; mirror: string };
  }
  return { application, page, editing, switchTo, run, pathOf: (name: string) => join(folder, name) };
}

test('private files give no right to an open one; a dialog outlasts the command’s time, silent commands don’t', async () => {
  const { application, page, editing, switchTo, run, pathOf } = await errandsOf(PRIVATE);
  const shown = (text: string) => page.getByText(text).filter({ visible: true }).first();
  const path = pathOf('open.txt');
  await openPlugins(application);
  await editing.run('Sample: Fail');
  await shown('The sample fails on purpose').waitFor(SLOWLY);
  await editing.open('open.txt');
  await switchTo(true);
  await page.getByText('No errand yet').waitFor(SLOWLY);
  // The number comes back below, where the page of plugins tells how many calls went unanswered.
  for (let count = 0; count < 3; count++) await editing.run('Sample: Never answer');
  // A file on disk that is also open, an edit in the editor, and the plugin's own storage. The
  // last must succeed, which shows that the two refusals are not those of a plugin that has
  // stopped working.
  const errands = [
    ['fs.writeText', path, 'taken over\n'],
    ['editor.replaceRangeAt', path, 0, 3, 'ONE'],
    ['storage.getDataRoot'],
  ];
  // Five seconds more than a command may take, so the dialog must survive the limit. The three
  // silent commands, started earlier, run out of time during the same wait.
  const report = await run(errands, DEFAULT_COMMAND_TIMEOUT_MS + 5000);
  // The path and the mirror stay empty although a file is open, because this plugin has no right
  // to the workspace.
  expect(report).toEqual({
    answers: [
      expect.stringContaining('may not use'),
      expect.stringContaining('did not declare'),
      expect.objectContaining({ handle: expect.any(String) }),
    ],
    path: null,
    mirror: '',
  });
  // Neither the disk nor the editor has changed. The text content of the editor joins its lines
  // without breaks, hence "onetwo".
  expect([readFileSync(path, 'utf8'), await editing.text.textContent()]).toEqual(['one\ntwo\n', 'onetwo']);

  await editing.tab('Plugins').click();
  await shown('left 3 calls unanswered').waitFor(SLOWLY);
  await application.takePicture('plugin-closed');
  // Three unanswered calls must not stop the plugin from serving the next command.
  await editing.run('Sample: Greet');
  await shown('Hello from the sample').waitFor();
  // The next test installs its marks through a command of the same title, so this copy must be
  // gone by then.
  await switchTo(false);
}, 240_000);

// The last one, since it closes the window.
test('an installed plugin works in the editors until its permission is revoked, and leaves nothing behind', async () => {
  const { application, page, editing, switchTo, run, pathOf } = await errandsOf(ERRANDS);
  const path = pathOf('open.txt');
  // The word "one" in the first line.
  const range = { start: { line: 0, character: 0 }, end: { line: 0, character: 3 } };
  // Each kind is registered before it is set, and the order must stay so. The whole list is run
  // again after every restart, since nothing of it may survive one.
  const marks = [
    ['editor.registerGutter', { id: 'marks', spacer: { text: '◆' } }],
    ['editor.setGutterMarkers', 'marks', path, [{ from: 2, to: 2, text: '◆' }]],
    ['editor.registerDecorations', { id: 'labels' }],
    ['editor.setDecorations', 'labels', path, [{ from: 3, to: 3, kind: 'label', text: 'A label' }]],
    ['problems.publish', path, [{ range, message: 'A problem', severity: 1 }]],
    ['ui.addTitleBarItem', { id: 'own', text: 'An item', icon: 'zap' }],
    ['ui.setCloseGuard', 'still busy'],
  ];
  // One visible trace for the gutter, the label, the problem and the title bar. The close guard
  // can't be seen and is tried at the very end.
  const pieces = [
    page.locator('.cm-plugin-gutter'),
    ...['A label', 'A problem', 'An item'].map((text) => page.getByText(text, { exact: true })),
  ];
  // Gives four booleans in the order of the pieces, to be polled, since marks come and go with a
  // delay.
  const shown = () => Promise.all(pieces.map(async (piece) => (await piece.count()) > 0));
  await editing.open('open.txt');
  // The panel has to be open, or the text of the problem would have nowhere to appear.
  await editing.run('Problems');
  await switchTo(true);

  // Lies in another project, so the right to the workspace does not reach it.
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
  // The closed file of the project is written, the one outside is refused by its path, and the
  // terminal and the process are refused because the manifest lacks them.
  expect(first.answers.slice(0, 4)).toEqual([null, expect.stringContaining('may not use'), refused, refused]);
  // Read from the disk, so that the answers alone are not taken as proof.
  expect([pathOf('closed.txt'), outside].map((file) => readFileSync(file, 'utf8'))).toEqual(['written\n', 'other\n']);
  await expect.poll(shown).toEqual([true, true, true, true]);
  await application.takePicture('plugin-marks');
  await switchTo(false);
  await expect.poll(shown).toEqual([false, false, false, false]);

  await switchTo(true);
  await run(marks);
  await expect.poll(shown).toEqual([true, true, true, true]);
  const { containers } = await page.evaluate(() => (globalThis as unknown as Bridged).vorn.pluginContainerCapacity());
  // A killed process can't tidy up after itself, so if the marks vanish, the application has
  // removed them.
  process.kill(containers.find(({ plugins }) => plugins.some(({ pluginId }) => pluginId === ERRANDS))!.pid!, 'SIGKILL');
  await expect.poll(shown).toEqual([false, false, false, false]);
  // Switching off and on starts the plugin anew after the kill, and the marks are put back to give
  // the revocation something to remove.
  await switchTo(false);
  await switchTo(true);
  await run(marks);

  await openPlugins(application);
  await page.locator(`.plugin-card[data-plugin="${ERRANDS}"]`).getByText('Permissions', { exact: true }).click();
  // Found by its capability, so it serves again when the page is reopened to allow it.
  const permission = page.locator('[data-capability=files-workspace]');
  await permission.getByRole('button', { name: 'Revoke' }).click();
  await permission.getByText('Denied').waitFor();
  await editing.open('open.txt');
  // Each refusal must name the capability that was revoked, also for the gutter, which took no
  // path.
  const denied = expect.stringContaining('files-workspace');
  expect(await run([['editor.replaceRangeAt', path, 0, 3, 'ONE'], ['editor.activeDocument'], marks[0]!])).toEqual({
    answers: [denied, denied, denied],
    path: null,
    mirror: '',
  });
  expect(await shown()).toEqual([false, false, false, false]);

  await editing.tab('Plugins').click();
  await permission.getByRole('button', { name: 'Allow' }).click();
  // The button alone grants nothing here: the application asks once more, and the test confirms
  // it.
  await application.answer('Allow');
  await permission.getByText('Allowed').waitFor();
  await editing.open('open.txt');
  // Besides showing that the right is back, this sets the close guard which the end of the test
  // relies on.
  expect(await run(marks)).toMatchObject({ mirror: 'one\ntwo\n' });

  // Taken before the file is renamed and kept, to learn whether the reference outlives the name.
  const [{ document }] = (await run([['editor.activeDocument']])).answers as [{ document: unknown }];
  await page.getByRole('treeitem', { name: 'open.txt' }).click();
  await page.getByRole('tree').first().focus();
  await page.keyboard.press('F2');
  await page.locator('[role=tree] input').fill('moved.txt');
  await page.keyboard.press('Enter');
  await editing.tab('moved.txt').waitFor();
  // After the renaming the old reference is invalid and an edit at the old path answers false,
  // while the new path takes a label at once.
  const moved = await run([
    ['editor.snapshot', document],
    ['editor.replaceRangeAt', path, 0, 3, 'ONE'],
    ['editor.setDecorations', 'labels', pathOf('moved.txt'), [{ from: 0, to: 0, kind: 'label', text: 'Moved' }]],
  ]);
  expect(moved).toMatchObject({
    answers: [expect.stringContaining('invalid_document_ref'), false, null],
    path: pathOf('moved.txt'),
  });
  await editing.text.getByText('Moved').waitFor();

  // Meets the guard set with the marks, whose text appears in the question. Only after the second
  // consent does the application end, and with code 0.
  await application.person.close((await application.person.windows())[0] as string);
  await page.getByText('Errands: still busy').waitFor();
  await pressLast(page.getByRole('button', { name: 'Close anyway' }));
  expect(await application.ended()).toBe(0);
}, 240_000);
