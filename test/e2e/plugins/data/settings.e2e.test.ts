import { globSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeProject } from '../../../driver/fixture.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

test('settings go from the screen to a running plugin and back, outlast a crash, and bear a damaged file', async () => {
  const builtinPackages = [(await bundleSamplePlugin('dials', makeProject())).folder];
  await using application = await startApplication({ folder: makeProject(), builtinPackages });
  const field = (name: string) => application.page.getByLabel(name).filter({ visible: true });
  const run = (command: string) => new Editing(application).run(command);
  async function pluginSays(text: string): Promise<void> {
    await run('Sample: Read the dials');
    await application.page.getByText(text).filter({ visible: true }).first().waitFor();
  }
  async function openSettings(): Promise<void> {
    await application.page.locator('#titlebar-settings').click();
    const search = application.page.getByPlaceholder(/settings/i).filter({ visible: true });
    await search.fill('Dial');
    await field('Dial level').waitFor();
  }
  const stored = () =>
    globSync(join(application.userData, '**/settings.json')).flatMap((file) => {
      const content = JSON.parse(readFileSync(file, 'utf8'));
      const config = content.plugins?.['sample.dials']?.config;
      return config ? [{ file, content, config }] : [];
    })[0];

  await openSettings();
  await pluginSays('Dials: plain, 3, false; heard: nothing');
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
}, 240_000);
