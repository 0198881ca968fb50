import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeProject } from '../../../driver/fixture.ts';
import { openPlugins, press, storedSession } from '../../../driver/plugins.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

const patience = { timeout: 30_000 };

async function startWithAlmanac(folder: string) {
  const sample = await bundleSamplePlugin('almanac', makeProject());
  return startApplication({ folder, builtinPackages: [sample.folder] });
}

test("a plugin's tab comes back after a crash with its group, state and text; each answer to its close holds", async () => {
  const folder = makeProject({ 'a.txt': 'text' });
  await using application = await startWithAlmanac(folder);
  const editing = new Editing(application);
  const query = () => application.page.locator('.plugin-pane .cm-content');
  const shows = (text: string) => expect.poll(() => query().textContent(), patience).toBe(text);
  const type = async (text: string): Promise<void> => {
    await query().click();
    await application.page.keyboard.press('End');
    await application.page.keyboard.type(text);
  };
  const close = async (answer: string): Promise<void> => {
    await press(application, 'Done');
    await press(application, answer);
  };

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
  await query().waitFor({ state: 'detached' });
  await editing.run('Almanac: Open query');
  await shows('select tides');

  await close('Export…');
  await application.choose(join(folder, 'query.sql'));
  await query().waitFor({ state: 'detached' });
  expect(readFileSync(join(folder, 'query.sql'), 'utf8')).toBe('select tides');

  await editing.run('Almanac: Open query');
  await shows('select ');
  await type('waves');
  await expect.poll(() => storedSession(application), patience).toContain('select waves');
  await close('Discard text');
  await expect.poll(() => storedSession(application), patience).not.toContain('select ');
});

test('the tabs and the unsaved texts of two plugins are back after an orderly end', async () => {
  const { manifest } = await bundleSamplePlugin('almanac', makeProject());
  const [view] = manifest.contributes!.views!;
  const builtinPackages = ['almanac', 'logbook'].map(async (name) => {
    const commands = [{ id: `${name}.open`, title: { literal: `Open ${name}` } }];
    const changes = {
      id: `sample.${name}`,
      activationEvents: [`onCommand:${name}.open`, 'onView:query'],
      contributes: { commands, views: [view!] },
    };
    return (await bundleSamplePlugin('almanac', makeProject(), changes)).folder;
  });
  const folder = makeProject({ 'a.txt': 'text' });
  await using application = await startApplication({ folder, builtinPackages: await Promise.all(builtinPackages) });
  const editing = new Editing(application);
  const texts = () => application.page.locator('.plugin-pane .cm-content').filter({ visible: true });

  const shows = (...all: string[]) => expect.poll(() => texts().allTextContents(), patience).toEqual(all);

  for (const [index, name] of ['almanac', 'logbook'].entries()) {
    if (index > 0) await application.page.keyboard.press('Control+\\');
    await editing.run(`Open ${name}`);
    await shows(...['select almanac'].slice(0, index), 'select ');
    await press(application, 'Run');
    await expect.poll(() => application.page.getByText('Brest, runs: 1').count(), patience).toBe(index + 1);
    await texts().last().click();
    await application.page.keyboard.press('End');
    await application.page.keyboard.type(name);
  }
  // At once: nothing has had the time to be stored by itself.
  await application.person.close((await application.person.windows())[0]!);
  expect(await application.ended()).toBe(0);
  await application.start();
  await shows('select almanac', 'select logbook');
  await expect.poll(() => application.page.getByText('Brest, runs: 1').count(), patience).toBe(2);
}, 240_000);

test('a plugin draws a file; its unsaved text survives a crash, is saved, and follows the disk', async () => {
  const folder = makeProject({ 'tides.csv': 'Brest,7\n', 'locked.csv': 'Calais,5\n' });
  const file = join(folder, 'tides.csv');
  await using application = await startWithAlmanac(folder);
  const editing = new Editing(application);
  const cells = () => application.page.locator('.plugin-file-view td').filter({ visible: true }).allTextContents();
  const shows = (...texts: string[]) => expect.poll(cells, patience).toEqual(texts);
  const open = (name: string) => application.page.getByRole('treeitem', { name }).click();

  await open('tides.csv');
  await shows('Brest', '7');
  await press(application, 'Add row');
  await shows('Brest', '7', 'Dover', '6');
  await expect.poll(() => storedSession(application), patience).toContain('"draft"');
  await application.kill();
  await application.start();

  await shows('Brest', '7', 'Dover', '6');
  await application.takePicture('plugin-file');
  expect(readFileSync(file, 'utf8')).toBe('Brest,7\n');
  await press(application, 'Source');
  await editing.text.getByText('Dover,6').waitFor();
  await application.takePicture('plugin-file-source');
  await application.page.keyboard.press('Control+S');
  await expect.poll(() => readFileSync(file, 'utf8'), patience).toBe('Brest,7\nDover,6\n');
  await application.page.locator('.plugin-file-source-bar button').click();
  writeFileSync(file, 'Brest,8\nCork\n');
  await shows('Brest', '8', 'Cork');
  await application.page.keyboard.press('Control+Shift+M');
  await application.page.getByText('Not two cells').waitFor();

  await open('locked.csv');
  await shows('Calais', '5');
  await press(application, 'Add row');
  await shows('Calais', '5', 'Dover', '6');
  await application.page.keyboard.press('Control+S');
  await application.page.getByText('The table is locked').filter({ visible: true }).first().waitFor();
  expect(readFileSync(join(folder, 'locked.csv'), 'utf8')).toBe('Calais,5\n');
});

test('no text is lost when its plugin is switched off, and its removal leaves the session savable', async () => {
  const sample = await bundleSamplePlugin('almanac', makeProject(), { capabilities: [] });
  const folder = makeProject({ 'a.txt': 'text' });
  await using application = await startApplication({ folder });
  const { page } = application;
  const editing = new Editing(application);
  const query = page.locator('.plugin-pane .cm-content');
  const card = page.locator('.plugin-card');

  await openPlugins(application);
  await press(application, 'Install from folder');
  await application.choose(sample.folder);
  await card.getByRole('switch', { checked: false }).click();
  await card.getByRole('button', { name: 'Reload' }).waitFor();
  await editing.run('Almanac: Open query');
  await query.getByText('select').click();
  await page.keyboard.press('End');
  await page.keyboard.type('tides');
  await expect.poll(() => storedSession(application), patience).toContain('select tides');

  await openPlugins(application);
  await card.getByRole('switch', { checked: true }).click();
  await query.waitFor({ state: 'detached' });
  await card.getByRole('switch', { checked: false }).click();
  await card.getByRole('button', { name: 'Reload' }).waitFor();
  await editing.run('Almanac: Open query');
  await expect.poll(() => query.textContent(), patience).toBe('select tides');

  // A plugin whose tab is open with unsaved text is not removed.
  await openPlugins(application);
  await card.getByRole('switch', { checked: true }).click();
  await query.waitFor({ state: 'detached' });
  await press(application, 'Uninstall');
  await press(application, 'Delete the plugin’s secrets');
  await press(application, 'Delete the plugin’s unsaved texts');
  await page.getByText('No plugins yet').waitFor();
  await editing.open('a.txt');
  await expect.poll(() => storedSession(application), patience).toContain('a.txt');
  expect(storedSession(application)).not.toContain('select tides');
  expect(await page.getByText('document_recovery').count()).toBe(0);
});

test("a plugin's tab stays with its project", async () => {
  const [first, second] = [makeProject({ 'a.txt': '' }), makeProject({ 'b.txt': '' })];
  await using application = await startWithAlmanac(first);
  const { page } = application;
  const editing = new Editing(application);
  const query = page.locator('.plugin-pane .cm-content');
  async function moveTo(folder: string, file: string): Promise<void> {
    await editing.run('Open folder');
    await application.choose(folder);
    await page.getByRole('dialog').locator('.app-primary').click();
    await page.getByRole('treeitem', { name: file }).waitFor();
  }

  await editing.run('Almanac: Open query');
  await query.getByText('select').click();
  await page.keyboard.press('End');
  await page.keyboard.type('tides');
  await moveTo(second, 'b.txt');
  await query.waitFor({ state: 'detached' });
  await moveTo(first, 'a.txt');
  await expect.poll(() => query.textContent(), patience).toBe('select tides');
});
