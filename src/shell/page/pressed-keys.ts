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

const NO_TEXT = 'input:is([type=checkbox], [type=radio], [type=button], [type=submit], [type=range], [type=file])';

/** Whether a key only changes the text of what has the keyboard. */
export function changesText({ key, target }: KeyboardEvent): boolean {
  if (!(target instanceof HTMLElement)) return false;
  if (target.isContentEditable || target instanceof HTMLTextAreaElement) return true;
  return target instanceof HTMLInputElement && key !== 'Enter' && !target.matches(NO_TEXT);
}

/** What the browser itself does for Enter and the space bar outside of longer texts. */
function choose(target: Element, key: string): boolean {
  const isInput = target instanceof HTMLInputElement && !target.matches(NO_TEXT);
  if (isInput && key === 'Enter') target.form?.requestSubmit();
  else if (isInput || !target.matches(`${NO_TEXT}, button, summary, a[href]`) || !/^(?:Enter| )$/.test(key))
    return false;
  else (target as HTMLElement).click();
  return true;
}

/** Does what the keys would have done where the keyboard is in this document. */
export function pressKeys(keys: readonly PressedKey[]): void {
  for (const { key, code, keyCode, shiftKey } of keys) {
    const target = document.activeElement ?? document.body;
    const press = (type: string, codes: KeyboardEventInit): boolean => {
      const flags = { bubbles: true, cancelable: true, composed: true };
      return target.dispatchEvent(new KeyboardEvent(type, { key, code, shiftKey, ...codes, ...flags }));
    };
    const text = key === 'Enter' ? '\n' : key;
    const charCode = key === 'Enter' ? 13 : (key.codePointAt(0) ?? 0);
    if (!press('keydown', { keyCode }) || choose(target, key)) continue;
    if (text.length > 1) document.execCommand(EDITS[key] ?? '');
    else if (press('keypress', { keyCode: charCode, charCode })) document.execCommand('insertText', false, text);
  }
}
