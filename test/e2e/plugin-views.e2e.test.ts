/*
 * Drives the panels that two sample plugins contribute. The first test goes through buttons, text
 * fields and a dialog, largely by keyboard, and ends by breaking the view on purpose. The second
 * starts a plugin that fails and checks that a retry reports the failure afresh.
 */
import { expect, test } from 'vitest';
import { startApplication } from '../driver/application.ts';
import { makeProject } from '../driver/fixture.ts';
import { bundleSamplePlugin } from '../plugins/bundle.ts';

async function startWith(name: string) {
  // The plugin is bundled outside the opened project and handed over as built in, so the tests
  // begin without installing it.
  const sample = await bundleSamplePlugin(name, makeProject());
  return startApplication({ folder: makeProject(), builtinPackages: [sample.folder] });
}

test("a plugin's panel starts it, answers the person, and opens its dialog; a refused operation fails the view", async () => {
  await using application = await startWith('stations');
  const { page } = application;
  const panel = page.locator('.panel-body');
  const rows = () => panel.locator('.v-row').allTextContents();

  await page.locator('[data-panel-key="sample.stations:stations"]').click();
  await panel.getByRole('button', { name: 'Dover' }).click();
  await panel.getByText('Chose Dover').waitFor();
  await panel.getByRole('textbox', { name: 'Filter' }).fill('ve');
  // "ve" occurs in both names, in Cuxha-ve-n and Do-ve-r.
  await expect.poll(rows).toEqual(['Cuxhaven', 'Dover']);
  await panel.getByRole('textbox', { name: 'Query' }).click();
  // The click may put the cursor anywhere in the query; End makes sure that the mark is added
  // after "tides".
  await page.keyboard.press('End');
  await page.keyboard.type('!');
  await panel.getByRole('status').getByText('select 1 from tides!').waitFor();

  const add = panel.getByRole('button', { name: 'Add station' });
  const dialog = page.getByRole('dialog', { name: 'Add a station' });
  await add.click();
  // Keys go to whatever has the focus, so typing must wait until the dialog has taken it.
  await dialog.locator('input:focus').waitFor();
  await page.keyboard.type('Le Havre');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Space');
  await dialog.getByText('It has tides').waitFor();
  await page.keyboard.press('Tab');
  await page.keyboard.type('neap');
  await dialog.getByText('The key is short').waitFor();
  // The first Tab leaves the key field and the second passes one more control, so that Enter
  // presses the one that submits.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await panel.getByText('The dialog ended with submit').waitFor();
  await panel.getByRole('textbox', { name: 'Filter' }).fill('Le');
  await expect.poll(rows).toEqual(['Le Havre']);

  await add.click();
  await dialog.locator('input:focus').waitFor();
  await page.keyboard.press('Escape');
  await panel.getByText('The dialog ended with dismissed').waitFor();
  // After Escape the focus must be back on the button that opened the dialog.
  await add.and(page.locator(':focus')).waitFor();

  await panel.getByRole('button', { name: 'Break' }).click();
  await panel.getByRole('alert').getByText('Stations: the plugin failed to draw it').waitFor();
});

test('the panel of a plugin that fails at its start says why, and offers to try again', async () => {
  await using application = await startWith('broken-panel');
  const { page } = application;
  const panel = page.locator('.panel-body');

  await page.locator('[data-panel-key="sample.broken-panel:buoys"]').click();
  await panel.getByRole('alert').getByText('No buoy answers').waitFor();
  // Both alerts read the same. Holding on to this very element and waiting until it is gone keeps
  // the last check from being met by the old alert.
  const first = await panel.getByRole('alert').elementHandle();
  await panel.getByRole('button', { name: 'Retry' }).click();
  await first?.waitForElementState('hidden');
  await panel.getByRole('alert').getByText('No buoy answers').waitFor();
});
