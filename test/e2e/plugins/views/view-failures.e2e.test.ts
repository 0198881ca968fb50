import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PluginContainerCapacityReport } from '#contracts/plugin-api/workers/container-reports.ts';
import { startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeFolder } from '../../../driver/fixture.ts';
import { endingWith, startOnce } from '../../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

const patience = { timeout: 60_000 };

/** The sample never answers the save of a file whose name ends with "silent.csv". */
const running = startOnce(async () => {
  const folder = makeFolder({
    'tides.csv': 'Brest,7\n',
    'first-silent.csv': 'Calais,5\n',
    'second-silent.csv': 'Calais,5\n',
  });
  const sample = await bundleSamplePlugin('almanac', makeFolder());
  const application = await startApplication({ folder, builtinPackages: [sample.folder] });
  const cells = () => application.page.locator('.plugin-file-view td:visible').allTextContents();
  return {
    application,
    folder,
    editing: new Editing(application),
    read: (name: string) => readFileSync(join(folder, name), 'utf8'),
    async addRowTo(name: string): Promise<void> {
      await application.page.getByRole('treeitem', { name }).dblclick();
      await application.page.getByText(`Table of ${name}`).waitFor(patience);
      await application.page.getByRole('button', { name: 'Add row' }).click();
      await expect.poll(cells, patience).toContain('Dover');
    },
    [Symbol.asyncDispose]: endingWith(application, folder),
  };
});

test('a drawn file follows a rename with its unsaved text; a save that is never answered leaves it unsaved', async () => {
  const { application, folder, editing, read, addRowTo } = await running();
  const { page } = application;

  await addRowTo('tides.csv');
  await page.locator('#file-tree').focus();
  await page.keyboard.press('F2');
  await page.locator('#file-tree input').fill('waves.csv');
  await page.keyboard.press('Enter');
  await editing.tab('waves.csv').click();
  await page.getByText('Table of waves.csv').waitFor();
  await page.keyboard.press('Control+S');
  await expect.poll(() => read('waves.csv'), patience).toBe('Brest,7\nDover,6\n');
  expect(existsSync(join(folder, 'tides.csv'))).toBe(false);

  await addRowTo('first-silent.csv');
  await page.keyboard.press('Control+S');
  await page.getByText('did not finish within 15s').filter({ visible: true }).first().waitFor(patience);
  await application.takePicture('plugin-save-unanswered');
  expect(read('first-silent.csv')).toBe('Calais,5\n');
  await page.keyboard.press('Control+W');
  await page.getByRole('dialog').getByText('first-silent.csv').first().waitFor();
  await page.getByRole('dialog').getByRole('button', { name: "Don't save" }).click();
  await editing.tab('first-silent.csv').waitFor({ state: 'detached' });
}, 180_000);

test('a plugin that crashes in the middle of a save loses neither the text of a file nor that of its own tab', async () => {
  const { application, editing, read, addRowTo } = await running();
  const { page } = application;
  const query = () => application.page.locator('.plugin-pane .cm-content');

  await editing.run('Almanac: Open query');
  await query().getByText('select').click();
  await page.keyboard.press('End');
  await page.keyboard.type('tides');
  await addRowTo('second-silent.csv');
  const pid = async () =>
    (await page.evaluate<PluginContainerCapacityReport>('vorn.pluginContainerCapacity()')).containers[0]?.pid;
  await expect.poll(pid, patience).toBeGreaterThan(0);
  await page.keyboard.press('Control+S');
  process.kill((await pid())!, 'SIGKILL');

  await editing.text.getByText('Dover,6').waitFor(patience);
  await application.takePicture('plugin-crashed');
  expect(read('second-silent.csv')).toBe('Calais,5\n');
  await editing.type('Cork,4\n');
  await page.keyboard.press('Control+S');
  await expect.poll(() => read('second-silent.csv'), patience).toMatch(/Cork,4/);
  expect(read('second-silent.csv').replace('Cork,4\n', '')).toBe('Calais,5\nDover,6\n');

  await application.kill();
  await application.start();
  await editing.run('Almanac: Open query');
  await expect.poll(() => query().textContent(), patience).toBe('select tides');
}, 180_000);
