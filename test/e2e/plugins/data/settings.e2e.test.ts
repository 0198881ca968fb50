import { globSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeProject } from '../../../driver/fixture.ts';
import { openPlugins } from '../../../driver/plugins.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

test('settings go from the screen and the card to a running plugin and back, outlast a crash, and bear a damaged file; the pane follows the language', async () => {
  const sample = await bundleSamplePlugin('dials', makeProject(), { capabilities: ['http'] });
  await using application = await startApplication({ folder: makeProject(), builtinPackages: [sample.folder] });
  const field = (name: string) => application.page.getByLabel(name).filter({ visible: true });
  const search = () => application.page.getByPlaceholder(/settings/i).filter({ visible: true });
  const card = () => application.page.locator('.plugin-card');
  const run = (command: string) => new Editing(application).run(command);
  async function pluginSays(text: string): Promise<void> {
    await run('Sample: Read the dials');
    await application.page.getByText(text).filter({ visible: true }).first().waitFor();
  }
  async function openSettings(): Promise<void> {
    await application.page.locator('#titlebar-settings').click();
    await search().fill('Dial');
    await field('Dial level').waitFor();
  }
  const stored = () =>
    globSync(join(application.userData, '**/settings.json')).flatMap((file) => {
      const content = JSON.parse(readFileSync(file, 'utf8'));
      const config = content.plugins?.['sample.dials']?.config;
      return config ? [{ file, content, config }] : [];
    })[0];

  await openPlugins(application);
  await card().getByRole('button', { name: 'Settings' }).click();
  expect(await card().getByRole('button', { name: 'Uninstall' }).count()).toBe(0);
  await field('Dial label').fill('dim');
  await field('Dial label').press('Enter');
  await openSettings();
  await expect.poll(() => field('Dial label').inputValue()).toBe('dim');
  await pluginSays('Dials: dim, 3, false; heard: nothing');
  await field('Dial label').fill('bright');
  await field('Dial label').press('Enter');
  await field('Dial light').check();
  await expect.poll(() => stored()?.config).toEqual({ label: 'bright', lit: true });
  await pluginSays('Dials: bright, 3, true; heard: label=bright, lit=true');

  await run('Sample: Turn a dial');
  await expect.poll(() => stored()?.config).toEqual({ label: 'bright', level: 8, lit: true });
  await expect.poll(() => field('Dial level').inputValue()).toBe('8');
  await application.takePicture('plugin-settings');

  await application.kill();
  const { file, content, config } = stored()!;
  Object.assign(config, { label: { toString: 1 }, lit: 'yes' });
  writeFileSync(file, JSON.stringify(content));
  await application.start();
  await openSettings();
  expect(await field('Dial level').inputValue()).toBe('8');
  await pluginSays('Dials: plain, 8, false; heard: nothing');

  await openPlugins(application);
  await application.page.locator('#titlebar-settings').click();
  await search().fill('Language');
  await application.page.getByLabel('Language').first().selectOption('ru');
  await application.page.getByRole('tab', { name: 'Плагины' }).click();
  await card().getByRole('button', { name: 'Настройки' }).click();
  await card().getByText('Разрешения', { exact: true }).click();
  await card().getByRole('button', { name: 'Отозвать' }).waitFor();
  await application.takePicture('plugins-pane-russian');
}, 240_000);
