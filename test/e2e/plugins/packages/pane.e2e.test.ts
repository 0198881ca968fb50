/*
 * Drives the plugins pane of a running application through two plugin lives, from installation to
 * removal. One test installs a bundled sample, then goes through its permissions, the capacity
 * table, a stop and an uninstall; the other builds its plugin from the code blocks of the guide
 * and counts with it. Both take the application from `bare`, so a test that leaves its plugin
 * behind spoils the empty pane for the other. The process checks read `/proc`, which ties the
 * first test to Linux.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeFolder, makeProject } from '../../../driver/fixture.ts';
import { openPlugins, press, removeLastPlugin } from '../../../driver/plugins.ts';
import { startOnce } from '../../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

/** Without any plugin, as each test that uses it leaves it. */
const bare = startOnce(() => startApplication({ folder: makeFolder() }));

test('a person installs a plugin, switches it on, grants, revokes, stops and removes it', async () => {
  // The two answers given during installation, Allow and then Deny, leave `http` granted and
  // `secrets` refused. The permission steps further down start from exactly that state.
  const sample = await bundleSamplePlugin('commands', makeProject(), {
    capabilities: ['http'],
    optionalCapabilities: ['secrets'],
  });
  const application = await bare();
  const { page } = application;
  const card = page.locator('.plugin-card');
  const permission = (name: string) => card.locator(`[data-capability=${name}]`);

  await openPlugins(application);
  await page.getByText('No plugins yet').waitFor();
  await press(application, 'Install from folder');
  await application.choose(sample.folder);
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
  await card.getByText('Running').waitFor();
  await application.takePicture('plugins-pane');

  await press(application, 'Capacity');
  // The first numeric cell is taken as the process id. Text that is no number would give NaN, and
  // the next line would fail at once.
  const processId = Number(await page.locator('.plugin-capacity td.v-num').first().textContent());
  expect(existsSync(`/proc/${processId}`)).toBe(true);
  await application.takePicture('plugin-capacity');
  await press(application, 'Stop');
  // Looks inside the dialog, because the table behind it has a Stop button too.
  await page.getByRole('dialog').getByRole('button', { name: 'Stop' }).click();
  await page.getByText('No plugin is running.').waitFor();
  // Polled, since the process may outlast the message in the pane.
  await expect.poll(() => existsSync(`/proc/${processId}`), { timeout: 20_000 }).toBe(false);

  await page.keyboard.press('Control+Shift+X');
  await card.getByText('Failed').waitFor();
  await application.takePicture('plugin-stopped');
  await press(application, 'Reload');
  await card.getByText('Failed').waitFor({ state: 'detached' });

  // Goes as far as the last question and cancels, so the plugin must still be there for
  // `removeLastPlugin`.
  await press(application, 'Uninstall');
  await press(application, 'Keep the plugin’s secrets');
  await press(application, 'Cancel');
  await removeLastPlugin(application);
  expect(existsSync(`${application.userData}/plugins/sample.commands`)).toBe(false);
}, 240_000);

/** The plugin that `docs/plugins.md` writes, run as the page tells it. */
test('the guide’s plugin is installed, counts by its command and in its panel', { timeout: 180_000 }, async () => {
  const guide = readFileSync(join(import.meta.dirname, '../../../../docs/plugins.md'), 'utf8');
  // Takes the first two fenced blocks in page order, so the guide must show the JSON manifest
  // before the script. The lazy group ends at the first line that is just a closing fence.
  const [manifest, main] = [...guide.matchAll(/^```js(?:on)?\n(.*?)^```$/gms)].map(([, text]) => text!);
  const folder = makeFolder({ 'plugin.json': manifest!, 'main.js': main! });
  const application = await bare();
  const { page } = application;
  const button = (name: string) => page.getByRole('button', { name, exact: true }).filter({ visible: true });

  await button('Plugins').first().click();
  await button('Install from folder').last().click();
  await application.choose(folder);
  const card = page.locator('.plugin-card', { hasText: 'Tally' });
  await card.getByRole('switch').check();

  // The palette lists the commands that are there when it opens.
  await button('Tally').first().waitFor();
  const editing = new Editing(application);
  await expect
    .poll(async () => {
      // Opens the palette anew on each attempt, as `isVisible` does not wait, and closes it again
      // so that `run` starts without one.
      await page.keyboard.press('Control+Shift+P');
      await page.locator('.quick-pick-input').pressSequentially('Tally: Add one');
      const isListed = await page.getByRole('option', { name: 'Tally: Add one' }).first().isVisible();
      await page.keyboard.press('Escape');
      return isListed;
    })
    .toBe(true);
  await editing.run('Tally: Add one');
  await page.locator('.status-notice', { hasText: 'Counted 1' }).waitFor();
  await button('Tally').first().click();
  // Command and panel share one count: the command made it 1, so this button must make it 2.
  const panel = page.locator('.panel-body', { hasText: 'Counted' });
  await panel.getByRole('button', { name: 'Add one' }).click();
  await expect.poll(() => panel.textContent()).toContain('Counted 2');
  await application.takePicture('plugin-guide');

  await button('Plugins').first().click();
  await removeLastPlugin(application);
});
