import type { Page } from 'playwright-core';
import { expect, test, vi } from 'vitest';
import { startApplication } from '../driver/application.ts';
import { dismissPopups, makeTideProject, PLUGIN_VIEWS, withSamplePlugins } from './workbench-views.ts';

const MOST_STOPS = 60;

/** Names the element that has the keyboard, and tells whether a person sees that it has. */
const describeFocus = `(() => {
  const focused = document.activeElement;
  const { outlineStyle } = getComputedStyle(focused);
  // Fields show it in their border, the editor by its caret, a tree in its active row.
  const isSeen =
    outlineStyle !== 'none' ||
    focused.matches('input, textarea, .cm-content, .panel-resizer') ||
    focused.querySelector('#' + CSS.escape(focused.getAttribute('aria-activedescendant'))) !== null;
  const name = focused.id || focused.ariaLabel || focused.title || focused.textContent || focused.tagName;
  return { name: focused.className + ' ' + name, isSeen };
})()`;

/** Walks through the window with Tab until it comes back to where it began. */
async function walk(page: Page): Promise<readonly { readonly name: string; readonly isSeen: boolean }[]> {
  const stops: { name: string; isSeen: boolean }[] = [];
  while (stops.length < MOST_STOPS) {
    // In the editor Tab indents, unless Escape was pressed before.
    if (stops.at(-1)?.name.startsWith('cm-content')) await page.keyboard.press('Escape');
    await page.keyboard.press('Tab');
    const stop = (await page.evaluate(describeFocus)) as { name: string; isSeen: boolean };
    if (stop.name === stops[0]?.name) return stops;
    stops.push(stop);
  }
  throw new Error(`The way through the window has no end: ${stops.map(({ name }) => name).join(', ')}`);
}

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

test("Tab leads through each of a plugin's views and out of it, and is seen at every stop", async () => {
  const options = await withSamplePlugins();
  await using application = await startApplication(options);
  const { page } = application;
  const isInside = () =>
    page.evaluate(`document.activeElement.closest('.plugin-view, .plugin-view-failure, .notebook') !== null`);
  const unseen: string[] = [];
  for (const view of PLUGIN_VIEWS) {
    await dismissPopups(page);
    await view.open(page, options.folder);
    // A dialog keeps the keyboard.
    if (view.name === 'plugin-dialog') continue;
    const stops: string[] = [];
    await page.locator('#titlebar-menu').focus();
    for (let count = 0; count < MOST_STOPS; count++) {
      await page.keyboard.press('Tab');
      const { name, isSeen } = (await page.evaluate(describeFocus)) as { name: string; isSeen: boolean };
      if (name.endsWith('titlebar-menu')) break;
      expect(count, `${view.name} keeps the keyboard at ${name}`).toBeLessThan(MOST_STOPS - 1);
      if (!(await isInside())) continue;
      stops.push(name);
      if (!isSeen) unseen.push(`${view.name}: ${name}`);
    }
    expect(stops, view.name).not.toEqual([]);
  }
  expect(unseen).toEqual([]);
}, 240_000);
