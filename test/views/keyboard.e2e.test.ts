import { expect, test, vi } from 'vitest';
import { startApplication } from '../driver/application.ts';
import { walk } from './keyboard.ts';
import { makeTideProject } from './workbench-views.ts';

test('the keyboard reaches every part of the window, is seen wherever it is, and is never trapped', async () => {
  await using application = await startApplication({ folder: makeTideProject() });
  const { page } = application;
  await page.locator('#file-tree .tree-row').first().waitFor();
  // The first document gets the keyboard at once, though the welcome screen stood in its place.
  await page.keyboard.press('Control+N');
  await vi.waitFor(async () => expect(await page.evaluate('document.activeElement.className')).toBe('cm-content'));
  await page.keyboard.type('typed');
  expect(await page.locator('.cm-content').textContent()).toBe('typed');
  await page.keyboard.press('Control+Shift+M');

  const stops = await walk(page);
  expect(stops.filter(({ isSeen }) => !isSeen)).toEqual([]);
  const names = stops.map(({ name }) => name).join('\n');
  for (const part of [
    'titlebar-menu',
    'activity-btn',
    'file-tree',
    'tab active',
    'cm-content',
    'v-tab',
    'status-item',
  ]) {
    expect(names).toContain(part);
  }

  // One key leads into the explorer, another back to the text.
  const focusedClass = (): Promise<unknown> =>
    page.evaluate('document.activeElement.id || document.activeElement.className');
  await page.keyboard.press('Control+1');
  expect(await focusedClass()).toBe('cm-content');
  await page.keyboard.press('Control+B');
  expect(await focusedClass()).toBe('cm-content');
  await page.keyboard.press('Control+B');
  expect(await focusedClass()).toBe('file-tree');
  await page.keyboard.press('Control+B');
  expect(await focusedClass()).toBe('cm-content');

  // Shift+F10 opens the menu of what has the keyboard, and Escape gives it back.
  await page.locator('.tab').focus();
  await page.keyboard.press('Shift+F10');
  await page.getByRole('menu').waitFor();
  await page.keyboard.press('Escape');
  expect(await page.evaluate('document.activeElement.className')).toContain('tab active');
});
