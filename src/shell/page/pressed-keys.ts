import type { PressedKey } from '../wire/pressed-keys.ts';

const CARET_KEY = /^(?:Arrow\w+|Home|End|Backspace|Delete|Enter)$/;
const EDITS: Readonly<Record<string, string>> = { Backspace: 'delete', Delete: 'forwardDelete' };

/** When the person pressed, however late the page hears of it. */
export function pressedAt({ timeStamp }: Event): number {
  return Date.now() - (performance.now() - timeStamp);
}

/** What a key writes, or does to the caret, can be done again elsewhere; for a command or an input method it can't. */
export function isPortable(event: KeyboardEvent): boolean {
  const { key, isTrusted, isComposing, ctrlKey, metaKey, altKey } = event;
  if (!isTrusted || isComposing) return false;
  if ((ctrlKey || metaKey || altKey) && !event.getModifierState('AltGraph')) return false;
  return key.length === 1 || CARET_KEY.test(key);
}

export function pressedKeyOf(event: KeyboardEvent): PressedKey {
  const { key, code, keyCode, shiftKey } = event;
  return { key, code, keyCode, shiftKey, at: pressedAt(event) };
}

/** Keeps a key from the page. */
export function withhold(event: KeyboardEvent): PressedKey {
  event.preventDefault();
  event.stopImmediatePropagation();
  return pressedKeyOf(event);
}

/** Does what the keys would have done where the keyboard is in this document. */
export function pressKeys(keys: readonly PressedKey[]): void {
  for (const { key, code, keyCode, shiftKey } of keys) {
    const press = (type: string, codes: KeyboardEventInit): boolean => {
      const target = document.activeElement ?? document.body;
      const flags = { bubbles: true, cancelable: true, composed: true };
      return target.dispatchEvent(new KeyboardEvent(type, { key, code, shiftKey, ...codes, ...flags }));
    };
    const text = key === 'Enter' ? '\n' : key;
    const charCode = key === 'Enter' ? 13 : (key.codePointAt(0) ?? 0);
    if (!press('keydown', { keyCode })) continue;
    if (text.length > 1) document.execCommand(EDITS[key] ?? '');
    else if (press('keypress', { keyCode: charCode, charCode })) document.execCommand('insertText', false, text);
  }
}
