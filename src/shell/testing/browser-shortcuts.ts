import { expect } from 'vitest';
import { xdotool as runXdotool } from '#test/driver/xdotool.ts';

const LETTERS = 'abcdefghijklmnopqrstuvwxyz019'.split('');
const NAMED = 'Tab Prior Next Home End Left Right Insert Delete BackSpace Return plus minus equal comma slash'.split(
  ' ',
);
const FUNCTION_KEYS = Array.from({ length: 12 }, (_, index) => `F${index + 1}`);
const OWN_KEYS = 'Back Forward Refresh Reload Stop HomePage Search Favorites Close New'.split(' ');
/** The window manager takes these before any program. */
const OF_THE_SYSTEM = new Set(['alt+Tab', 'alt+shift+Tab', 'alt+shift+Left', 'alt+shift+Right']);

function withEach(modifiers: readonly string[], keys: readonly string[]): string[] {
  return modifiers.flatMap((modifier) => keys.map((key) => `${modifier}${key}`));
}

/** Every key on which a browser has, or may get, a command; named as `xdotool` has them. */
export const BROWSER_SHORTCUTS: readonly string[] = [
  ...withEach(['ctrl+', 'ctrl+shift+', 'alt+', 'alt+shift+'], [...LETTERS, ...NAMED]),
  ...withEach(['', 'shift+', 'ctrl+', 'ctrl+shift+'], [...FUNCTION_KEYS, 'Escape']),
  ...withEach(['XF86'], OWN_KEYS),
  'alt',
  'Menu',
].filter((keys) => !OF_THE_SYSTEM.has(keys));

export const xdotool = (...parameters: (string | number)[]): Promise<string> =>
  runXdotool(process.env['DISPLAY']!, ...parameters);

/**
 * Presses keys as a person does, and answers those after which the browser showed a window of its own. Each few are
 * followed by a plain "q", which the page must get: `hasSeenQ` answers that once.
 */
export async function pressInBrowser(
  shortcuts: readonly string[],
  hasSeenQ: () => Promise<unknown>,
): Promise<string[]> {
  const windows = (): Promise<string> => xdotool('search', '--onlyvisible', '--name', '');
  const before = await windows();
  for (let from = 0; from < shortcuts.length; from += 8) {
    const some = shortcuts.slice(from, from + 8);
    await xdotool('key', '--delay', 3, ...some, 'q');
    await expect.poll(hasSeenQ, { message: `the page keeps the keyboard after ${some.join(' ')}` }).toBe(true);
    if ((await windows()) !== before) return some;
  }
  return [];
}
