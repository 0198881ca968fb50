import type { KeyInput } from '#contracts/shared/shell/index.ts';

/** With Control or Meta, the keys that edit text: the browser's own work on them is wanted. */
const EDITING_KEYS = new Set(
  'a c v x y z insert backspace delete home end enter arrowleft arrowright arrowup arrowdown'.split(' '),
);
/** Those that are commands to the browser when Shift is held too. */
const PLAIN_EDITING_KEYS = new Set(['a', 'c', 'x', 'y', 'delete']);
const MODIFIER_KEYS = new Set(['control', 'meta', 'shift', 'alt', 'altgraph']);
/** Function keys, and those that some keyboards have for browsers. */
const COMMAND_KEY = /^(f\d+|browser\w+|new|close|print|save|open|find|help|zoom\w+)$/;
const IS_MAC = navigator.userAgent.includes('Macintosh');
const HISTORY_BUTTONS = new Set([3, 4]);

/** On a keyboard of another script the browser goes by the key's place. */
export function latinKeyOf({ key, code }: KeyboardEvent): string {
  const isOtherScript = key.length === 1 && key > '\u024f';
  return ((isOtherScript && /^Key(.)$/.exec(code)?.[1]) || key).toLowerCase();
}

/** Whether a browser may have a command of its own on a key press, such as to reload or to open a window. */
export function isShortcut(event: KeyboardEvent): boolean {
  const key = latinKeyOf(event);
  if (COMMAND_KEY.test(key)) return true;
  if (key === 'escape' && event.shiftKey) return true;
  // AltGr writes characters, and so does Option on a Mac.
  if (MODIFIER_KEYS.has(key) || event.getModifierState('AltGraph')) return false;
  if (!event.ctrlKey && !event.metaKey) return event.altKey && !IS_MAC;
  if (IS_MAC && event.metaKey && (key === 'y' || (key === 'backspace' && event.shiftKey))) return true;
  return !EDITING_KEYS.has(key) || (event.shiftKey && PLAIN_EDITING_KEYS.has(key));
}

/**
 * Keeps from the browser a shortcut that is about to pass through the page, also when a listener stops it on its way.
 * `left` is called for one that came through untouched. To be called by the first of all listeners.
 */
export function keepFromBrowser(event: KeyboardEvent, left: () => void): void {
  const passed = new AbortController();
  const behindOthers = (seen: Event): void => {
    const isLast = seen.currentTarget === window && seen.eventPhase === Event.BUBBLING_PHASE;
    if (seen !== event || event.defaultPrevented || !(isLast || event.cancelBubble)) return;
    event.preventDefault();
    if (isLast) left();
  };
  for (const target of event.composedPath()) {
    for (const capture of [true, false])
      target.addEventListener('keydown', behindOthers, { capture, signal: passed.signal });
  }
  setTimeout(() => passed.abort());
}

/** The side buttons of a mouse would take the window to another document. */
export function refuseHistoryButtons(event: MouseEvent): void {
  if (HISTORY_BUTTONS.has(event.button)) event.preventDefault();
}

export function inputOf(event: KeyboardEvent): KeyInput & Record<string, string | boolean> {
  const { key, code, ctrlKey, metaKey, shiftKey, altKey } = event;
  return { key, code, control: ctrlKey, meta: metaKey, shift: shiftKey, alt: altKey };
}
