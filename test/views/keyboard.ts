import type { Page } from 'playwright-core';
import { dismissPopups } from './workbench-views.ts';

const MOST_STOPS = 60;

/** What the page says of the element that has the keyboard. */
interface Stop {
  readonly name: string;
  /** Whether a person sees that it has the keyboard. */
  readonly isSeen: boolean;
  readonly isInPluginView: boolean;
  /** The parts of a page shown inside the window have it one after the other, and are not told apart here. */
  readonly isInside: boolean;
  /** Whether the element had the keyboard before on this way. */
  readonly isMet: boolean;
  /** Whether the way may end here: a dialog keeps the keyboard, and from the title bar it comes to everything. */
  readonly isFree: boolean;
  /** Whether something takes the keyboard that no way has led to yet, also none through an earlier view. */
  readonly isMoreLeft: boolean;
}

const LOOK = `(() => {
  const focused = document.activeElement;
  const { outlineStyle } = getComputedStyle(focused);
  // Fields show it in their border, the editor by its caret, a tree in its active row, a drawing by its line.
  const isSeen =
    outlineStyle !== 'none' ||
    focused.matches('input, select, textarea, .cm-content, .panel-resizer, .group-divider, .profile-flame g') ||
    focused.querySelector('#' + CSS.escape(focused.getAttribute('aria-activedescendant'))) !== null;
  const name = focused.id || focused.ariaLabel || focused.title || focused.textContent || focused.tagName;
  const isInside = focused === document.body || !document.body.contains(focused);
  const met = (globalThis.met ??= new Set());
  const everMet = (globalThis.everMet ??= new WeakSet());
  const isMet = met.has(focused);
  if (!isInside) {
    met.add(focused);
    everMet.add(focused);
  }
  // The rest of the way was walked before when it joins one that led to the title bar.
  const led = (globalThis.led ??= new WeakSet());
  const joins = !isMet && met.size > 1 && led.has(focused);
  met.leadsOn ||= joins || met.has(document.getElementById('titlebar-menu'));
  if (met.leadsOn) for (const one of met) led.add(one);
  const isModal = focused.closest('[aria-modal=true], dialog, [role=menu], .quick-pick') !== null;
  const takers = document.querySelectorAll('a, button, input, select, textarea, summary, iframe, [tabindex], [contenteditable]');
  return {
    name: focused.className + ' ' + name,
    isSeen,
    isInPluginView: focused.closest('.plugin-view, .plugin-view-failure, .notebook') !== null,
    isInside,
    isMet,
    isFree: isModal || met.leadsOn,
    isMoreLeft: [...takers].some(
      (one) => one.tabIndex >= 0 && !everMet.has(one) && !one.disabled && one.checkVisibility({ visibilityProperty: true }),
    ),
  };
})()`;

/**
 * From the last element of the window the way leads through the browser, which gives the keyboard back a moment later.
 * A page shown inside the window keeps it, so the wait has an end.
 */
const LOOK_WHEN_BACK = `(async () => {
  for (let wait = 0; document.activeElement === document.body && wait < 100; wait++) {
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
  return ${LOOK};
})()`;

const look = (page: Page): Promise<Stop> => page.evaluate(LOOK);

async function pressTab(page: Page): Promise<Stop> {
  await page.keyboard.press('Tab');
  return await page.evaluate(LOOK_WHEN_BACK);
}

/** Walks through the window with Tab until it comes back to where it began. */
export async function walk(page: Page): Promise<readonly Stop[]> {
  const stops: Stop[] = [];
  while (stops.length < MOST_STOPS) {
    // In the editor Tab indents, unless Escape was pressed before.
    if (stops.at(-1)?.name.startsWith('cm-content')) await page.keyboard.press('Escape');
    const stop = await pressTab(page);
    if (stop.name === stops[0]?.name) return stops;
    stops.push(stop);
  }
  throw new Error(`The way through the window has no end: ${stops.map(({ name }) => name).join(', ')}`);
}

/** Tab leads from the title bar through the view that a plugin draws and back. Answers what isn't so. */
export async function faultsThroughPluginView(page: Page): Promise<readonly string[]> {
  // A dialog keeps the keyboard.
  if ((await page.locator('.plugin-dialog:visible').count()) > 0) return [];
  const faults: string[] = [];
  let isReached = false;
  await page.locator('#titlebar-menu').focus();
  for (let count = 0; count < 3 * MOST_STOPS; count++) {
    const { name, isSeen, isInPluginView } = await pressTab(page);
    if (name.endsWith('titlebar-menu')) return isReached ? faults : ['Tab does not reach the view'];
    if (!isInPluginView) continue;
    isReached = true;
    if (!isSeen) faults.push(`nobody sees that ${name} has the keyboard`);
  }
  return [...faults, 'the view keeps the keyboard'];
}

/**
 * Walks on with Tab until an element has the keyboard for the second time, or there is nothing new on the way. Answers
 * what leads back without the title bar having been reached.
 */
async function trapIn(page: Page, noteUnseen: (name: string) => void): Promise<string | null> {
  await page.evaluate('globalThis.met = undefined');
  let last = '';
  let stop = await look(page);
  for (let count = 0; count <= 3 * MOST_STOPS; count++) {
    const { name, isSeen, isInside, isMet, isFree, isMoreLeft } = stop;
    if (isMet) return isFree ? null : last;
    // What a click gave the keyboard shows no mark.
    if (!isSeen && !isInside && last !== '') noteUnseen(name);
    if (isFree && !isMoreLeft) return null;
    // In the editor Tab indents, unless Escape was pressed before.
    if (name.startsWith('cm-content')) await dismissPopups(page);
    stop = await pressTab(page);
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
