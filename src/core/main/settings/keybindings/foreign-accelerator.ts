/*
 * Turns a keystroke written in another editor's spelling into one accelerator string, modifiers
 * first and the key last, joined with plus signs. The caller splits the keystroke into parts; each
 * part is looked up as a modifier first and only then as a key. An unknown key, a second key or a
 * missing key makes the whole result null, so no partial accelerator comes out.
 */
import type { Platform } from '#contracts/shared/settings/accelerators.ts';

const MODIFIERS: ReadonlyMap<string, string> = new Map([
  ['ctrl', 'Control'],
  ['control', 'Control'],
  ['shift', 'Shift'],
  ['alt', 'Alt'],
  ['option', 'Alt'],
  ['altgr', 'AltGr'],
  ['altgraph', 'AltGr'],
  ['cmd', 'Command'],
  ['command', 'Command'],
  ['win', 'Super'],
  ['super', 'Super'],
]);

/** Named keys by the spellings of other editors, without underscores. */
const NAMED_KEYS: ReadonlyMap<string, string> = new Map([
  ['escape', 'Escape'],
  ['esc', 'Escape'],
  ['enter', 'Return'],
  ['return', 'Return'],
  ['tab', 'Tab'],
  ['space', 'Space'],
  ['backspace', 'Backspace'],
  ['delete', 'Delete'],
  ['del', 'Delete'],
  ['insert', 'Insert'],
  ['home', 'Home'],
  ['end', 'End'],
  ['pageup', 'PageUp'],
  ['pagedown', 'PageDown'],
  ['up', 'Up'],
  ['down', 'Down'],
  ['left', 'Left'],
  ['right', 'Right'],
  ['arrowup', 'Up'],
  ['arrowdown', 'Down'],
  ['arrowleft', 'Left'],
  ['arrowright', 'Right'],
  ['capslock', 'Capslock'],
  ['numlock', 'Numlock'],
  ['scrolllock', 'Scrolllock'],
  ['pause', 'Pause'],
  ['pausebreak', 'Pause'],
  ['printscreen', 'PrintScreen'],
  ['contextmenu', 'ContextMenu'],
  ['plus', 'Plus'],
  ['minus', '-'],
  ['equals', '='],
  ['comma', ','],
  ['period', '.'],
  ['slash', '/'],
  ['backslash', '\\'],
  ['semicolon', ';'],
  ['quote', "'"],
  ['quotedbl', '"'],
  ['backquote', '`'],
  ['openbracket', '['],
  ['closebracket', ']'],
  ['add', 'numadd'],
  ['subtract', 'numsub'],
  ['multiply', 'nummult'],
  ['divide', 'numdiv'],
  ['decimal', 'numdec'],
  ['numpadadd', 'numadd'],
  ['numpadsubtract', 'numsub'],
  ['numpadmultiply', 'nummult'],
  ['numpaddivide', 'numdiv'],
  ['numpaddecimal', 'numdec'],
]);

/**
 * The set takes the string apart, so each character is a member of its own.
 */
const PUNCTUATION: ReadonlySet<string> = new Set(',./;"\'[]\\`-=?');
/**
 * F1 to F24. Case is ignored because it is tested on lowercased input and again on the uppercased
 * stored name.
 */
const FUNCTION_KEY = /^f(?:[1-9]|1\d|2[0-4])$/i;

/** The stored name of a key that another editor names in its way, or null for none we have. */
export function acceleratorKeyName(foreign: string): string | null {
  const name = foreign.trim().toLowerCase();
  if (/^[a-z0-9]$/.test(name) || FUNCTION_KEY.test(name)) return name.toUpperCase();
  const numpad = /^num(?:pad)?(\d)$/.exec(name);
  // Both "num5" and "numpad5" become "num5".
  if (numpad) return `num${numpad[1]}`;
  if (PUNCTUATION.has(foreign)) return foreign;
  // A literal plus would be confused with the separator that joins the parts.
  if (foreign === '+') return 'Plus';
  // Underscores go only for the second lookup: "page_up" finds "pageup" and gives "PageUp".
  return NAMED_KEYS.get(name) ?? NAMED_KEYS.get(name.replaceAll('_', '')) ?? null;
}

/** One keystroke of another editor as a stored accelerator, or null when it can't be one. */
export function accelerator(parts: readonly string[], platform: Platform): string | null {
  // A set, so "ctrl" and "control" together give one "Control"; the modifiers keep the order in
  // which they came.
  const modifiers = new Set<string>();
  let key: string | null = null;
  for (const part of parts) {
    const word = part.trim().toLowerCase();
    if (word === '' || word === 'pressed') continue;
    const modifier = word === 'meta' ? (platform === 'darwin' ? 'Command' : 'Super') : MODIFIERS.get(word);
    if (modifier !== undefined) {
      modifiers.add(modifier);
    } else {
      // An accelerator holds one key, so a sequence of two is refused rather than cut short.
      if (key !== null) return null;
      key = acceleratorKeyName(part);
      if (key === null) return null;
    }
  }
  // A bare letter must stay a letter that a person types.
  if (key === null || (modifiers.size === 0 && !FUNCTION_KEY.test(key))) return null;
  return [...modifiers, key].join('+');
}
