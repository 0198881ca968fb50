import type { Platform } from '#contracts/shared/settings/accelerators.ts';

const MOVES = '(?:left|right|home|end|backspace|delete)';
const SELECTS = 'shift\\+(?:.|space|left|right|up|down|home|end|pageup|pagedown|backspace|delete|insert)';

/** What writes, selects, walks through and takes back text. */
const OF_TEXT = new RegExp(
  `^(?:${SELECTS}|control\\+(?:[acvxyz]|insert|shift\\+[vz]|(?:shift\\+)?${MOVES})|alt\\+backspace)$`,
);
/** Option writes characters there. */
const OF_TEXT_ON_MAC = new RegExp(
  `^(?:${SELECTS}|command\\+(?:[acvxyz]|shift\\+[vz])|(?:command|alt)\\+(?:shift\\+)?(?:up|down|${MOVES})|alt\\+(?:shift\\+)?(?:.|space))$`,
);
/** The browser that draws the window takes these for itself: no page hears of them. */
const OF_BROWSER = /^control\+(?:alt|shift)\+[ij]$/;

/** Whether a chord, in canonical form, is never a plugin's: it belongs to every text field, or to the browser. */
export function isKeptChord(chord: string, platform: Platform): boolean {
  return platform === 'darwin' ? OF_TEXT_ON_MAC.test(chord) : OF_TEXT.test(chord) || OF_BROWSER.test(chord);
}
