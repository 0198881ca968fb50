import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type Application, startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeProject } from '../../../driver/fixture.ts';
import { openPlugins, press, storedSession } from '../../../driver/plugins.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

const patience = { timeout: 30_000 };

const keptTexts = ({ page }: Application) => page.locator('.plugin-retained-row');

/** Installs the sample, leaves "select tides" unsaved in its tab, and goes back to the plugins. */
async function typeIntoSample(application: Application) {
  const sample = await bundleSamplePlugin('almanac', makeProject(), { capabilities: [] });
  const { page } = application;
  await openPlugins(application);
  await press(application, 'Install from folder');
  await application.choose(sample.folder);
  await page.getByRole('switch', { checked: false }).click();
  await page.getByRole('button', { name: 'Reload' }).waitFor();
  await new Editing(application).run('Almanac: Open query');
  await page.locator('.plugin-pane .cm-content').getByText('select').click();
  await page.keyboard.press('End');
  await page.keyboard.type('tides');
  await expect.poll(() => storedSession(application), patience).toContain('select tides');
  await openPlugins(application);
  return sample.manifest;
}

async function switchOff({ page }: Application): Promise<void> {
  await page.getByRole('switch', { checked: true }).click();
  await page.getByRole('button', { name: 'Reload' }).waitFor({ state: 'detached' });
}

async function uninstall(application: Application, texts: 'Keep' | 'Delete'): Promise<void> {
  await press(application, 'Uninstall');
  await press(application, 'Keep the plugin’s secrets');
  await press(application, `${texts} the plugin’s unsaved texts`);
}

test('a text that is kept at its plugin’s removal is listed at once and after a restart, and can be exported', async () => {
  const folder = makeProject();
  await using application = await startApplication({ folder });
  await typeIntoSample(application);
  await uninstall(application, 'Keep');
  await application.page.getByText('One of its tabs has an unsaved text').first().waitFor();
  await switchOff(application);
  await uninstall(application, 'Keep');
  await application.page.locator('.plugin-card').waitFor({ state: 'detached' });
  await keptTexts(application).waitFor();
  await application.takePicture('plugin-kept-text');

  await application.kill();
  await application.start();
  await openPlugins(application);
  await keptTexts(application).getByRole('button', { name: 'Export' }).click();
  const exported = join(folder, 'kept.txt');
  await application.choose(exported);
  await expect.poll(() => readFileSync(exported, 'utf8'), patience).toBe('select tides');
  await keptTexts(application).getByRole('button', { name: 'Discard' }).click();
  await application.page.getByRole('dialog').getByRole('button', { name: 'Discard' }).click();
  await expect.poll(() => storedSession(application), patience).not.toContain('select tides');
}, 240_000);

test('an update that cannot open a text asks first; the kept text goes with the plugin when the person says so', async () => {
  await using application = await startApplication({ folder: makeProject({ 'a.txt': 'text' }) });
  const { page } = application;
  const { contributes } = await typeIntoSample(application);
  const views = contributes!.views!.map((view) => ({
    ...view,
    documentSlots: view.documentSlots!.map((slot) => ({ ...slot, id: 'other' })),
  }));
  const next = await bundleSamplePlugin('almanac', makeProject(), {
    version: '2.0.0',
    capabilities: [],
    contributes: { ...contributes, views },
  });
  await press(application, 'Install from folder');
  await application.choose(next.folder);
  await press(application, 'Retain for recovery');
  await page.locator('.plugin-card').getByText('2.0.0').waitFor();
  await keptTexts(application).waitFor();

  await switchOff(application);
  await uninstall(application, 'Delete');
  await page.getByText('No plugins yet').waitFor();
  await keptTexts(application).waitFor({ state: 'detached' });
  await new Editing(application).open('a.txt');
  await expect.poll(() => storedSession(application), patience).toContain('a.txt');
  expect(storedSession(application)).not.toContain('select tides');
  expect(await page.getByText('document_recovery').count()).toBe(0);
}, 240_000);
