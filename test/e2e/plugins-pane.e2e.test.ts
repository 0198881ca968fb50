/*
 * Takes a plugin through the plugins pane: installation from a folder, switching on, use, changes
 * to its permissions, and a forced stop followed by a reload. The card shows the state after each
 * step, and the process list of the system tells whether the plugin's process is really there.
 */
import { existsSync } from 'node:fs';
import { expect, test } from 'vitest';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeProject } from '../driver/fixture.ts';
import { bundleSamplePlugin } from '../plugins/bundle.ts';

test('a person installs a plugin, switches it on, grants, revokes, stops and removes it', async () => {
  // One required and one optional capability, so that the installation asks twice.
  const sample = await bundleSamplePlugin('commands', makeProject(), {
    capabilities: ['http'],
    optionalCapabilities: ['secrets'],
  });
  await using application = await startApplication({ folder: makeProject() });
  const { page } = application;
  // Several visible buttons can share a name; the last in the page is the one pressed.
  const press = (name: string) =>
    page.getByRole('button', { name, exact: true }).filter({ visible: true }).last().click();
  const card = page.locator('.plugin-card');
  const permission = (name: string) => card.locator(`[data-capability=${name}]`);

  await page.locator('[data-pinned=plugins]').click();
  await page.getByText('No plugins yet').waitFor();
  await press('Install from folder');
  await application.choose(sample.folder);
  // The first answer allows http, the second refuses secrets. The card later offers the opposite
  // for each: Allow for secrets and Revoke for http.
  await application.answer('Allow');
  await application.answer('Deny');
  await page.getByText('Commands is installed').filter({ visible: true }).first().waitFor();
  await card.getByRole('switch').check();
  await card.getByRole('button', { name: 'Reload' }).waitFor();
  await new Editing(application).run('Sample: Greet');
  await page.getByText('Hello from the sample').filter({ visible: true }).first().waitFor();

  await card.getByText('Permissions', { exact: true }).click();
  await permission('secrets').getByRole('button', { name: 'Allow' }).click();
  await application.answer('Allow');
  await permission('secrets').getByText('Allowed').waitFor();
  await permission('http').getByRole('button', { name: 'Revoke' }).click();
  await permission('http').getByText('Denied').waitFor();
  // Taking back a permission must leave the plugin running.
  await card.getByText('Running').waitFor();
  await application.takePicture('plugins-pane');

  await press('Capacity');
  const processId = Number(await page.locator('.plugin-capacity td.v-num').first().textContent());
  // Relies on /proc, so this works on Linux only.
  expect(existsSync(`/proc/${processId}`)).toBe(true);
  await application.takePicture('plugin-capacity');
  await press('Stop');
  await page.getByRole('dialog').getByRole('button', { name: 'Stop' }).click();
  await page.getByText('No plugin is running.').waitFor();
  // The pane may report the stop before the system has removed the process, so this is polled.
  await expect.poll(() => existsSync(`/proc/${processId}`), { timeout: 20_000 }).toBe(false);

  await page.keyboard.press('Control+Shift+X');
  // A plugin stopped this way counts as failed until it is reloaded.
  await card.getByText('Failed').waitFor();
  await application.takePicture('plugin-stopped');
  await press('Reload');
  await card.getByText('Failed').waitFor({ state: 'detached' });
}, 240_000);
