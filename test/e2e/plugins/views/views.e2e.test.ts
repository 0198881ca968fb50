import { expect, test } from 'vitest';
import { startApplication } from '../../../driver/application.ts';
import { makeFolder } from '../../../driver/fixture.ts';
import { startOnce } from '../../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

const patience = { timeout: 90_000 };

const running = startOnce(async () => {
  const names = ['stations', 'broken-panel', 'lighthouse'];
  const samples = await Promise.all(names.map((name) => bundleSamplePlugin(name, makeFolder())));
  return startApplication({ folder: makeFolder(), builtinPackages: samples.map(({ folder }) => folder) });
});

test('a view changes nothing of what a question shows', async () => {
  const application = await running();
  const { page } = application;
  await page.emulateMedia({ reducedMotion: 'reduce' });
  async function pictureOfQuestion() {
    await page.keyboard.press('Control+W');
    const { x, y, width, height } = (await page.getByRole('dialog').boundingBox())!;
    // Without its corners, where the window shows through.
    const clip = { x: x + 16, y: y + 16, width: width - 32, height: height - 32 };
    const picture = await page.screenshot({ clip, animations: 'disabled' });
    await page.keyboard.press('Escape');
    return picture;
  }

  await page.keyboard.press('Control+N');
  await page.locator('.cm-content:focus').pressSequentially('unsaved');
  const undisturbed = await pictureOfQuestion();
  await page.locator('.activity-group', { hasText: 'Lighthouse' }).hover();
  await page.locator('.activity-flyout-item', { hasText: 'Glare' }).click();
  await expect.poll(async () => (await page.getByText('Press Enter').boundingBox())?.width).toBeGreaterThan(1000);
  await page.locator('.cm-content').focus();
  expect((await pictureOfQuestion()).equals(undisturbed)).toBe(true);
  await page.emulateMedia({ reducedMotion: null });
  // It covers all else that a later test would click.
  await page.getByText('Press Enter').evaluate((cover) => cover.remove());
});

test('the panel of a plugin that fails at its start says why, and offers to try again', async () => {
  const application = await running();
  const { page } = application;
  const panel = page.locator('.panel-body');

  await page.locator('[data-panel-key="sample.broken-panel:buoys"]').click();
  await panel.getByRole('alert').getByText('No buoy answers').waitFor(patience);
  const first = await panel.getByRole('alert').elementHandle();
  await panel.getByRole('button', { name: 'Retry' }).click();
  await first?.waitForElementState('hidden');
  await panel.getByRole('alert').getByText('No buoy answers').waitFor();
});

test('a panel may be drawn before it is opened; one that never answers its mount says so', async () => {
  const application = await running();
  const { page } = application;
  const lamp = page.getByText('The lamp is lit');

  await lamp.waitFor({ state: 'attached' });
  expect(await lamp.isVisible()).toBe(false);
  await page.locator('.activity-group', { hasText: 'Lighthouse' }).hover();
  await page.locator('.activity-flyout-item', { hasText: 'Fog' }).click();
  await page.locator('.panel-body').getByRole('alert').getByText('Lighthouse').waitFor({ timeout: 60_000 });
  await application.takePicture('plugin-mount-unanswered');
});

test("a plugin's panel starts it, answers the person, and opens its dialog; a refused operation fails the view", async () => {
  const application = await running();
  const { page } = application;
  const panel = page.locator('.panel-body');
  const rows = () => panel.locator('.v-row').allTextContents();

  await page.locator('[data-panel-key="sample.stations:stations"]').click();
  await panel.getByRole('button', { name: 'Dover' }).click(patience);
  await panel.getByText('Chose Dover').waitFor();
  await panel.getByRole('textbox', { name: 'Filter' }).fill('ve');
  await expect.poll(rows).toEqual(['Cuxhaven', 'Dover']);
  await panel.getByRole('textbox', { name: 'Query' }).click();
  await page.keyboard.press('End');
  await page.keyboard.type('!');
  await panel.getByRole('status').getByText('select 1 from tides!').waitFor();

  const add = panel.getByRole('button', { name: 'Add station' });
  const dialog = page.getByRole('dialog', { name: 'Add a station' });
  await add.click();
  await dialog.locator('input:focus').waitFor();
  await page.keyboard.type('L');
  // The first Escape is the list's: the form stays, with its text.
  await dialog.getByRole('option', { name: 'Le Conquet' }).waitFor();
  await page.keyboard.press('Escape');
  await dialog.getByRole('listbox').waitFor({ state: 'detached' });
  await page.keyboard.type('e');
  await dialog.getByRole('option', { name: 'Le Havre' }).waitFor();
  await page.keyboard.press('ArrowDown');
  await application.takePicture('plugin-dialog-suggestions');
  await page.keyboard.press('Enter');
  expect(await dialog.locator('input:focus').inputValue()).toBe('Le Havre');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Space');
  await dialog.getByText('It has tides').waitFor();
  await page.keyboard.press('Tab');
  await page.keyboard.type('neap');
  await dialog.getByText('The key is short').waitFor();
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
  await add.and(page.locator(':focus')).waitFor();

  await page.locator('[data-panel-key="sample.stations:stations"]').click({ button: 'right' });
  await page.getByRole('menuitem', { name: /left/ }).click();
  await expect.poll(async () => (await add.boundingBox())?.x).toBeLessThan(300);
  expect(await panel.getByRole('textbox', { name: 'Filter' }).inputValue()).toBe('Le');
  expect(await panel.getByRole('textbox', { name: 'Query' }).textContent()).toBe('select 1 from tides!');

  await panel.getByRole('button', { name: 'Break' }).click();
  await panel.getByRole('alert').getByText('Stations: the plugin failed to draw it').waitFor();
});
