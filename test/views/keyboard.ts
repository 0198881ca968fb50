import type { Page } from 'playwright-core';
import { dismissPopups } from './workbench-views.ts';

const MOST_STOPS = 60;

interface Stop {
  readonly name: string;
  readonly isSeen: boolean;
}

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
export async function walk(page: Page): Promise<readonly Stop[]> {
  const stops: Stop[] = [];
  while (stops.length < MOST_STOPS) {
    // In the editor Tab indents, unless Escape was pressed before.
    if (stops.at(-1)?.name.startsWith('cm-content')) await page.keyboard.press('Escape');
    await pressTab(page);
    const stop = (await page.evaluate(describeFocus)) as Stop;
    if (stop.name === stops[0]?.name) return stops;
    stops.push(stop);
  }
  throw new Error(`The way through the window has no end: ${stops.map(({ name }) => name).join(', ')}`);
}

const IS_IN_PLUGIN_VIEW = `document.activeElement.closest('.plugin-view, .plugin-view-failure, .notebook') !== null`;

/** Tab leads from the title bar through the view that a plugin draws and back. Answers what isn't so. */
export async function faultsThroughPluginView(page: Page): Promise<readonly string[]> {
  // A dialog keeps the keyboard.
  if ((await page.locator('.plugin-dialog:visible').count()) > 0) return [];
  const faults: string[] = [];
  let isReached = false;
  await page.locator('#titlebar-menu').focus();
  for (let count = 0; count < MOST_STOPS; count++) {
    await pressTab(page);
    const { name, isSeen } = (await page.evaluate(describeFocus)) as Stop;
    if (name.endsWith('titlebar-menu')) return isReached ? faults : ['Tab does not reach the view'];
    if (!(await page.evaluate(IS_IN_PLUGIN_VIEW))) continue;
    isReached = true;
    if (!isSeen) faults.push(`nobody sees that ${name} has the keyboard`);
  }
  return [...faults, 'the view keeps the keyboard'];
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
    const { name, isSeen } = (await page.evaluate(describeFocus)) as Stop;
    // What a click gave the keyboard shows no mark.
    if (!isSeen && !isInside && last !== '') noteUnseen(name);
    // In the editor Tab indents, unless Escape was pressed before.
    if (name.startsWith('cm-content')) await dismissPopups(page);
    await pressTab(page);
    last = name;
  }
  return last;
}

/** From wherever a view puts the keyboard, Tab leads through the window. Answers what isn't so. */
export async function faultsFromView(page: Page): Promise<readonly string[]> {
  const unseen = new Set<string>();
  const noteUnseen = (name: string) => unseen.add(`nobody sees that ${name} has the keyboard`);
  // A view that takes the keyboard late leads back to where the walk has been. A trap never lets go.
  const trap = (await trapIn(page, noteUnseen)) && (await trapIn(page, noteUnseen));
  return trap === null ? [...unseen] : [...unseen, `the view keeps the keyboard at ${trap}`];
}
