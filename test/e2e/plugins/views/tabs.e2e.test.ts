import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeFolder, makeProject } from '../../../driver/fixture.ts';
import { press, storedSession } from '../../../driver/plugins.ts';
import { endingWith, startOnce } from '../../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

const patience = { timeout: 90_000 };
const long = { timeout: 300_000 };

/** The sample, and a second plugin with a tab of the same kind. Each test closes what it has opened. */
const running = startOnce(async () => {
  const almanac = await bundleSamplePlugin('almanac', makeFolder());
  const logbook = await bundleSamplePlugin('almanac', makeFolder(), {
    id: 'sample.logbook',
    activationEvents: ['onCommand:logbook.open', 'onView:query'],
    contributes: {
      commands: [{ id: 'logbook.open', title: { literal: 'Logbook: Open query' } }],
      views: almanac.manifest.contributes!.views!,
    },
  });
  const folder = makeFolder({ 'a.txt': 'text', 'tides.csv': 'Brest,7\n', 'locked.csv': 'Calais,5\n' });
  const application = await startApplication({ folder, builtinPackages: [almanac.folder, logbook.folder] });
  const queries = () => application.page.locator('.plugin-pane .cm-content').filter({ visible: true });
  return {
    application,
    folder,
    editing: new Editing(application),
    queries,
    shows: (...texts: string[]) => expect.poll(() => queries().allTextContents(), patience).toEqual(texts),
    async type(text: string): Promise<void> {
      await queries().last().click();
      await application.page.keyboard.press('End');
      await application.page.keyboard.type(text);
    },
    async close(answer: string): Promise<void> {
      await press(application, 'Done');
      await press(application, answer);
    },
    [Symbol.asyncDispose]: endingWith(application, folder),
  };
});

test(
  "a plugin's tab and the file that it draws are back after a crash; each answer to a close holds",
  long,
  async () => {
    const { application, folder, editing, queries, shows, type, close } = await running();
    const file = join(folder, 'tides.csv');
    const cells = () => application.page.locator('.plugin-file-view td').filter({ visible: true }).allTextContents();
    const showsCells = (...texts: string[]) => expect.poll(cells, patience).toEqual(texts);
    const open = (name: string) => application.page.getByRole('treeitem', { name }).click();

    await open('tides.csv');
    await showsCells('Brest', '7');
    await press(application, 'Add row');
    await showsCells('Brest', '7', 'Dover', '6');
    await expect.poll(() => storedSession(application), patience).toContain('"draft"');
    await editing.open('a.txt');
    await application.page.keyboard.press('Control+\\');
    await editing.run('Almanac: Open query');
    await shows('select ');
    await press(application, 'Run');
    await type('tides');
    await expect.poll(() => storedSession(application), patience).toContain('select tides');
    await application.kill();
    await application.start();

    await shows('select tides');
    await application.page.getByText('Brest, runs: 1').waitFor();
    const groups = application.page.locator('.group-content');
    expect([await groups.count(), await groups.nth(1).locator('.plugin-pane').count()]).toEqual([2, 1]);
    await press(application, 'Done');
    await application.page.getByText('has unsaved text').waitFor();
    await application.takePicture('plugin-tab');
    await press(application, 'Cancel');

    await close('Keep for later');
    await queries().waitFor({ state: 'detached' });
    await editing.run('Almanac: Open query');
    await shows('select tides');

    await close('Export…');
    await application.choose(join(folder, 'query.sql'));
    await queries().waitFor({ state: 'detached' });
    expect(readFileSync(join(folder, 'query.sql'), 'utf8')).toBe('select tides');

    await editing.run('Almanac: Open query');
    await shows('select ');
    await type('waves');
    await expect.poll(() => storedSession(application), patience).toContain('select waves');
    await close('Discard text');
    await expect.poll(() => storedSession(application), patience).not.toContain('select ');

    // The file is as it was, and its unsaved text is there too.
    expect(readFileSync(file, 'utf8')).toBe('Brest,7\n');
    await editing.tab('tides.csv').click();
    await showsCells('Brest', '7', 'Dover', '6');
    await application.takePicture('plugin-file');
    await press(application, 'Source');
    await editing.text.getByText('Dover,6').waitFor();
    await application.takePicture('plugin-file-source');
    await application.page.keyboard.press('Control+S');
    await expect.poll(() => readFileSync(file, 'utf8'), patience).toBe('Brest,7\nDover,6\n');
    await application.page.locator('.plugin-file-source-bar button').click();
    writeFileSync(file, 'Brest,8\nCork\n');
    await showsCells('Brest', '8', 'Cork');
    await application.page.keyboard.press('Control+Shift+M');
    await application.page.getByText('Not two cells').waitFor();

    await open('locked.csv');
    await showsCells('Calais', '5');
    await press(application, 'Add row');
    await showsCells('Calais', '5', 'Dover', '6');
    await application.page.keyboard.press('Control+S');
    await application.page.getByText('The table is locked').filter({ visible: true }).first().waitFor();
    expect(readFileSync(join(folder, 'locked.csv'), 'utf8')).toBe('Calais,5\n');
  },
);

test("a plugin's tab stays with its project", long, async () => {
  const { application, folder, editing, queries, shows, type, close } = await running();
  const { page } = application;
  async function moveTo(project: string, file: string): Promise<void> {
    await editing.run('Open folder');
    await application.choose(project);
    await page.getByRole('dialog').locator('.app-primary').click();
    await page.getByRole('treeitem', { name: file }).waitFor();
  }

  await editing.run('Almanac: Open query');
  await shows('select ');
  await type('tides');
  await moveTo(makeProject({ 'b.txt': '' }), 'b.txt');
  await queries().waitFor({ state: 'detached' });
  await moveTo(folder, 'a.txt');
  await shows('select tides');
  await close('Discard text');
  await queries().waitFor({ state: 'detached' });
});

test('the tabs and the unsaved texts of two plugins are back after an orderly end', long, async () => {
  const { application, editing, shows, type, close } = await running();
  const runs = () => application.page.getByText('Brest, runs: 1').filter({ visible: true }).count();
  for (const [index, name] of ['Almanac', 'Logbook'].entries()) {
    if (index > 0) await application.page.keyboard.press('Control+\\');
    await editing.run(`${name}: Open query`);
    await shows(...['select Almanac'].slice(0, index), 'select ');
    await press(application, 'Run');
    await expect.poll(runs, patience).toBe(index + 1);
    await type(name);
  }
  // At once: nothing has had the time to be stored by itself.
  await application.person.close((await application.person.windows())[0]!);
  expect(await application.ended()).toBe(0);
  await application.start();
  await shows('select Almanac', 'select Logbook');
  await expect.poll(runs, patience).toBe(2);
  await close('Discard text');
  await shows('select Almanac');
  await close('Discard text');
  await shows();
});
