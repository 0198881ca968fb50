/** Walks through the window with the keyboard alone. Each answers what a person who does so would stumble over. */
import type { Page } from 'playwright-core';
import { dismissPopups } from './workbench-views.ts';

export const MOST_STOPS = 60;

export interface Stop {
  readonly name: string;
  readonly isSeen: boolean;
}

/** Names the element that has the keyboard, and tells whether a person sees that it has. */
const DESCRIBE_FOCUS = `(() => {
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

export const focusedStop = (page: Page): Promise<Stop> => page.evaluate(DESCRIBE_FOCUS);

const IS_IN_PLUGIN = `document.activeElement.closest('.plugin-view, .plugin-view-failure, .notebook') !== null`;

/** Tab leads from the window's first button into the plugin's view and out of it, and is seen at every stop there. */
export async function walkThroughPluginView(page: Page): Promise<readonly string[]> {
  // A dialog keeps the keyboard.
  if (await page.locator('.plugin-dialog').isVisible()) return [];
  const faults: string[] = [];
  let stops = 0;
  await page.locator('#titlebar-menu').focus();
  for (let count = 0; ; count++) {
    await page.keyboard.press('Tab');
    const { name, isSeen } = await focusedStop(page);
    if (name.endsWith('titlebar-menu')) break;
    if (count === MOST_STOPS) return [...faults, `keeps the keyboard at ${name}`];
    if (!(await page.evaluate(IS_IN_PLUGIN))) continue;
    stops++;
    if (!isSeen) faults.push(`not seen at ${name}`);
  }
  return stops > 0 ? faults : ['is never reached'];
}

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

/** Tab leads from wherever a view put the keyboard through the whole window, and is seen at every stop. */
export async function walkFromView(page: Page): Promise<readonly string[]> {
  const faults = new Set<string>();
  const noteUnseen = (name: string) => faults.add(`not seen at ${name}`);
  // A view that takes the keyboard late leads back to where the walk has been. A trap never lets go.
  const trap = (await trapIn(page, noteUnseen)) && (await trapIn(page, noteUnseen));
  if (trap !== null) faults.add(`keeps the keyboard at ${trap}`);
  return [...faults];
}

/**
 * Walks on with Tab until an element has the keyboard for the second time. Answers what leads back there without the
 * title bar having been reached.
 */
async function trapIn(page: Page, noteUnseen: (name: string) => void): Promise<string | null> {
  await page.evaluate('globalThis.met = undefined');
  let last = '';
  for (let count = 0; count <= 3 * MOST_STOPS; count++) {
    const { isInside, isMet, isFree } = await page.evaluate<Record<string, boolean>>(MEETS_AGAIN);
    if (isMet) return isFree ? null : last;
    const { name, isSeen } = await focusedStop(page);
    // What a click gave the keyboard shows no mark.
    if (!isSeen && !isInside && last !== '') noteUnseen(name);
    // In the editor Tab indents, unless Escape was pressed before.
    if (name.startsWith('cm-content')) await dismissPopups(page);
    await page.keyboard.press('Tab');
    last = name;
  }
  return last;
}
