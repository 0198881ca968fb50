import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type Application, startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeFolder, makeProject } from '../../../driver/fixture.ts';
import { openPlugins, press, storedSession } from '../../../driver/plugins.ts';
import { startOnce } from '../../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

const patience = { timeout: 90_000 };
const long = { timeout: 240_000 };

/** Without any plugin: each test removes the one that it installs. */
const running = startOnce(() => startApplication({ folder: makeFolder({ 'a.txt': 'text' }) }));

const keptTexts = ({ page }: Application) => page.locator('.plugin-retained-row');
const query = ({ page }: Application) => page.locator('.plugin-pane .cm-content');

/** Installs the sample, leaves "select tides" unsaved in its tab, and goes back to the plugins. */
async function typeIntoSample(application: Application) {
  const sample = await bundleSamplePlugin('almanac', makeProject(), { capabilities: [] });
  const { page } = application;
  await openPlugins(application);
  await press(application, 'Install from folder');
  await application.choose(sample.folder);
  await switchOn(application);
  await new Editing(application).run('Almanac: Open query');
  await query(application).getByText('select').click();
  await page.keyboard.press('End');
  await page.keyboard.type('tides');
  await expect.poll(() => storedSession(application), patience).toContain('select tides');
  await openPlugins(application);
  return sample.manifest;
}

async function switchOn({ page }: Application): Promise<void> {
  await page.getByRole('switch', { checked: false }).click();
  await page.getByRole('button', { name: 'Reload' }).waitFor();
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

/** The removal has left nothing in the session that would keep it from being stored. */
async function expectSavableSession(application: Application): Promise<void> {
  await application.page.getByText('No plugins yet').waitFor();
  await keptTexts(application).waitFor({ state: 'detached' });
  const editing = new Editing(application);
  await editing.open('a.txt');
  await expect.poll(() => storedSession(application), patience).toContain('a.txt');
  expect(storedSession(application)).not.toContain('select tides');
  expect(await application.page.getByText('document_recovery').count()).toBe(0);
  await application.page.keyboard.press('Control+W');
  await editing.tab('a.txt').waitFor({ state: 'detached' });
  await expect.poll(() => storedSession(application), patience).not.toContain('a.txt');
}

test('a text outlives the switch of its plugin, and its removal, after which it can be exported', long, async () => {
  const application = await running();
  await typeIntoSample(application);
  await uninstall(application, 'Keep');
  await application.page.getByText('One of its tabs has an unsaved text').first().waitFor();
  await switchOff(application);
  await query(application).waitFor({ state: 'detached' });
  await switchOn(application);
  await new Editing(application).run('Almanac: Open query');
  await expect.poll(() => query(application).textContent(), patience).toBe('select tides');

  await openPlugins(application);
  await switchOff(application);
  await uninstall(application, 'Keep');
  await application.page.locator('.plugin-card').waitFor({ state: 'detached' });
  await keptTexts(application).waitFor();
  await application.takePicture('plugin-kept-text');

  await application.kill();
  await application.start();
  await openPlugins(application);
  await keptTexts(application).getByRole('button', { name: 'Export' }).click();
  const exported = join(makeProject(), 'kept.txt');
  await application.choose(exported);
  await expect.poll(() => readFileSync(exported, 'utf8'), patience).toBe('select tides');
  await keptTexts(application).getByRole('button', { name: 'Discard' }).click();
  await application.page.getByRole('dialog').getByRole('button', { name: 'Discard' }).click();
  await expect.poll(() => storedSession(application), patience).not.toContain('select tides');
});

test(
  'an update that cannot open a text asks first; the kept text goes with the plugin when the person says so',
  long,
  async () => {
    const application = await running();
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
    await application.page.locator('.plugin-card').getByText('2.0.0').waitFor();
    await keptTexts(application).waitFor();

    await switchOff(application);
    await uninstall(application, 'Delete');
    await expectSavableSession(application);
  },
);
