/** The plugin that `docs/plugins.md` writes, run as the page tells it. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeFolder, makeProject } from '../../../driver/fixture.ts';

test('the guide’s plugin is installed, counts by its command and in its panel', { timeout: 180_000 }, async () => {
  const guide = readFileSync(join(import.meta.dirname, '../../../../docs/plugins.md'), 'utf8');
  // Takes the js and json code blocks in the order of the page: the first must be the manifest,
  // the second the main file. A further block of either sort placed before them would be taken
  // instead. The lazy match ends at the nearest closing fence, so the two blocks don't run into
  // one.
  const [manifest, main] = [...guide.matchAll(/^```js(?:on)?\n(.*?)^```$/gms)].map(([, text]) => text!);
  const folder = makeFolder({ 'plugin.json': manifest!, 'main.js': main! });
  await using application = await startApplication({ folder: makeProject() });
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
  // Each attempt opens the palette afresh and closes it again, since an open one would not gain a
  // command that is registered later.
  await expect
    .poll(async () => {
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
  const panel = page.locator('.panel-body', { hasText: 'Counted' });
  await panel.getByRole('button', { name: 'Add one' }).click();
  // The command has counted to 1 before, so the button must reach 2. A panel with a count of its
  // own would show 1 here.
  await expect.poll(() => panel.textContent()).toContain('Counted 2');
  await application.takePicture('plugin-guide');
});
