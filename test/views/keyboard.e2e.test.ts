import type { Page } from 'playwright-core';
import { expect, test, vi } from 'vitest';
import { startApplication } from '../driver/application.ts';
import {
  DEVELOPER_VIEWS,
  dismissPopups,
  makeTideProject,
  PLUGIN_VIEWS,
  withCode,
  withSamplePlugins,
} from './workbench-views.ts';

const MOST_STOPS = 60;

/** Names the element that has the keyboard, and tells whether a person sees that it has. */
const describeFocus = `(() => {
  const focused = document.activeElement;
  const { outlineStyle } = getComputedStyle(focused);
  // Fields show it in their border, the editor by its caret, a tree in its active row, a drawing by its line.
  const isSeen =
    outlineStyle !== 'none' ||
    focused.matches('input, select, textarea, .cm-content, .panel-resizer, .group-divider, .profile-flame g') ||
    focused.querySelector('#' + CSS.escape(focused.getAttribute('aria-activedescendant'))) !== null;
  const name = focused.id || focused.ariaLabel || focused.title || focused.textContent || focused.tagName;
  return { name: focused.className + ' ' + name, isSeen };
})()`;

/**
 * From the last element of the window the way leads through the browser, which gives the keyboard back a moment later.
 * A page shown inside the window keeps it, so the wait has an end.
 */
const KEYBOARD_IS_BACK = `(async () => {
  for (let wait = 0; document.activeElement === document.body && wait < 100; wait++) {
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
})()`;

async function pressTab(page: Page): Promise<void> {
  await page.keyboard.press('Tab');
  await page.evaluate(KEYBOARD_IS_BACK);
}

/** Walks through the window with Tab until it comes back to where it began. */
async function walk(page: Page): Promise<readonly { readonly name: string; readonly isSeen: boolean }[]> {
  const stops: { name: string; isSeen: boolean }[] = [];
  while (stops.length < MOST_STOPS) {
    // In the editor Tab indents, unless Escape was pressed before.
    if (stops.at(-1)?.name.startsWith('cm-content')) await page.keyboard.press('Escape');
    await pressTab(page);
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
      await pressTab(page);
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

/** Tells whether the element that has the keyboard had it before, and whether it may keep it. */
const MEETS_AGAIN = `(() => {
  const focused = document.activeElement;
  const met = (globalThis.met ??= new Set());
  // The parts of a page shown inside the window have it one after the other, and are not told apart here.
  const isInside = focused === document.body || !document.body.contains(focused);
  const isMet = met.has(focused);
  if (!isInside) met.add(focused);
  const isModal = focused.closest('[aria-modal=true], dialog, [role=menu], .quick-pick') !== null;
  return { isInside, isMet, isFree: isModal || met.has(document.getElementById('titlebar-menu')) };
})()`;

/**
 * Walks on with Tab until an element has the keyboard for the second time. Answers what leads back there without the
 * title bar having been reached.
 */
async function trapIn(page: Page, noteUnseen: (name: string) => void): Promise<string | null> {
  await page.evaluate('globalThis.met = undefined');
  let last = '';
  for (let count = 0; count <= 3 * MOST_STOPS; count++) {
    const { isInside, isMet, isFree } = (await page.evaluate(MEETS_AGAIN)) as Record<string, boolean>;
    if (isMet) return isFree ? null : last;
    const { name, isSeen } = (await page.evaluate(describeFocus)) as { name: string; isSeen: boolean };
    // What a click gave the keyboard shows no mark.
    if (!isSeen && !isInside && last !== '') noteUnseen(name);
    // In the editor Tab indents, unless Escape was pressed before.
    if (name.startsWith('cm-content')) await dismissPopups(page);
    await pressTab(page);
    last = name;
  }
  return last;
}

test('from each view of the developer tools Tab leads through the window, and is seen at every stop', async () => {
  const options = await withCode();
  await using application = await startApplication(options);
  const { page } = application;
  const faults = new Set<string>();
  for (const view of DEVELOPER_VIEWS) {
    await dismissPopups(page);
    await view.open(page, options.folder);
    const noteUnseen = (name: string) => faults.add(`${view.name}: ${name}`);
    // A view that takes the keyboard late leads back to where the walk has been. A trap never lets go.
    const trap = (await trapIn(page, noteUnseen)) && (await trapIn(page, noteUnseen));
    if (trap !== null) faults.add(`${view.name} keeps the keyboard at ${trap}`);
  }
  expect([...faults]).toEqual([]);
}, 1_200_000);
