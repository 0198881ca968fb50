/** With Control or Meta, the keys that edit text: the browser's own work on them is wanted. */
const EDITING_KEYS = new Set(
  'a c v x y z insert backspace delete home end pageup pagedown enter arrowleft arrowright arrowup arrowdown'.split(
    ' ',
  ),
);
/** Letters that edit nothing when Shift is held too. */
const PLAIN_EDITING_LETTERS = new Set('acxy');
const MODIFIER_KEYS = new Set(['control', 'meta', 'shift', 'alt', 'altgraph']);
const FUNCTION_KEY = /^f\d+$/;
const IS_MAC = navigator.userAgent.includes('Macintosh');

/** Whether a browser may have a command of its own on a key press, such as to reload or to open a window. */
export function isShortcut(event: KeyboardEvent): boolean {
  const key = event.key.toLowerCase();
  if (FUNCTION_KEY.test(key)) return true;
  // AltGr writes characters, and so does Option on a Mac.
  if (MODIFIER_KEYS.has(key) || event.getModifierState('AltGraph')) return false;
  if (event.ctrlKey || event.metaKey)
    return !EDITING_KEYS.has(key) || (event.shiftKey && PLAIN_EDITING_LETTERS.has(key));
  return event.altKey && !IS_MAC;
}
