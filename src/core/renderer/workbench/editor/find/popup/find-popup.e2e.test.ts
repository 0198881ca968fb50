/*
 * Drives the whole application through several visits to the popup: search and preview, resize, go
 * to a hit, and hand the search to the panel. The steps build on each other, since the size, the
 * query and the pressed regex option of earlier visits are expected later.
 */
import { expect, test } from 'vitest';
import { startApplication } from '#test/driver/application.ts';
import { Editing } from '#test/driver/editing.ts';
import { makeProject } from '#test/driver/fixture.ts';

test('a pattern is found in the popup, looked at file by file, and opened at its line', async () => {
  const folder = makeProject({
    'a.ts': 'export const tide1 = 1;\n',
    'src/b.ts': `${'// filler\n'.repeat(200)}export const tide22 = 2;\n`,
    'notes.txt': 'nothing\n',
  });
  await using application = await startApplication({ folder });
  const { page } = application;
  const editing = new Editing(application);
  const popup = page.getByRole('dialog', { name: 'Find in files' });
  const previewed = (): Promise<string[]> =>
    popup.locator('.find-popup-preview-row.selected .find-popup-preview-text').allTextContents();
  await editing.open('notes.txt');
  // Text that is only in the editor must be found too: with tide1 and tide22 on disk, tide333
  // makes the third match.
  await editing.type('unsaved tide333 ');

  await page.keyboard.press('Control+Shift+F');
  await page.keyboard.type('tide\\d+');
  // As literal text the backslash and the plus are in none of the files, so the same query finds
  // hits only once the regex flag is on.
  await popup.getByText('Nothing found').waitFor();
  await popup.locator('.fif-flag', { hasText: '.*' }).click();
  await popup.getByText('3 matches in 3 files').waitFor();
  const rows = await popup.locator('.find-popup-text').allTextContents();
  for (const row of rows) {
    await expect.poll(previewed).toEqual([row]);
    await page.keyboard.press('ArrowDown');
  }
  await application.takePicture('find-popup');

  const before = (await popup.boundingBox())!;
  const corner = [before.x + before.width - 6, before.y + before.height - 6] as const;
  await page.mouse.move(...corner);
  await page.mouse.down();
  await page.mouse.move(corner[0] + 120, corner[1] + 80);
  await page.mouse.up();
  const resized = (await popup.boundingBox())!;
  expect([resized.width, resized.height]).toEqual([Math.round(before.width + 120), Math.round(before.height + 80)]);

  await page.keyboard.press('Escape');
  await popup.waitFor({ state: 'detached' });
  expect(await editing.text.evaluate((text) => text === document.activeElement)).toBe(true);

  await page.keyboard.press('Control+Shift+F');
  // Opening selects the old query, so typing replaces it. Regex is still pressed, and tide2+ fits
  // only tide22.
  await page.keyboard.type('tide2+');
  await popup.getByText('1 match in 1 file').waitFor();
  expect(await popup.boundingBox()).toEqual(resized);
  await page.keyboard.press('Enter');
  await editing.tab('b.ts').waitFor();
  // 200 filler lines stand before the match.
  await page.getByText('Ln 201').waitFor();
  await expect.poll(() => page.evaluate(() => String(getSelection()))).toBe('tide22');

  await page.keyboard.press('Control+Shift+F');
  await popup.getByRole('button', { name: 'Open in the panel' }).click();
  await page.locator('.fif-panel').getByText('1 match in 1 file').waitFor();
});
