/** Keys by their place on the keyboard, named as on a US layout: layouts of other scripts then need no rules of their own. */
const KEYS: Readonly<Record<string, string>> = {
  Space: 'Space',
  Enter: 'Return',
  Tab: 'Tab',
  Backquote: '`',
  Minus: '-',
  Equal: '=',
  BracketLeft: '[',
  BracketRight: ']',
  Backslash: '\\',
  Semicolon: ';',
  Quote: "'",
  Comma: ',',
  Period: '.',
  Slash: '/',
  ArrowUp: 'Up',
  ArrowDown: 'Down',
  ArrowLeft: 'Left',
  ArrowRight: 'Right',
  Home: 'Home',
  End: 'End',
  PageUp: 'PageUp',
  PageDown: 'PageDown',
  Delete: 'Delete',
  Insert: 'Insert',
};
const SIGN_KEY = /^(?:Key([A-Z])|Digit(\d))$/;
const FUNCTION_KEY = /^F\d{1,2}$/;

export type KeyPress = Pick<KeyboardEvent, 'code' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey'>;

/** The accelerator to store for a key press; null for one that can't run a command. */
export function acceleratorFromEvent(press: KeyPress, isMac: boolean): string | null {
  const { code, metaKey, ctrlKey, altKey, shiftKey } = press;
  const sign = SIGN_KEY.exec(code);
  const isFunctionKey = FUNCTION_KEY.test(code);
  const key = sign?.[1] ?? sign?.[2] ?? (isFunctionKey ? code : KEYS[code]);
  const modifiers = [
    metaKey && (isMac ? 'CmdOrCtrl' : 'Super'),
    ctrlKey && 'Control',
    altKey && 'Alt',
    shiftKey && 'Shift',
  ].filter((modifier) => modifier !== false);
  if (key === undefined || (modifiers.length === 0 && !isFunctionKey)) return null;
  return [...modifiers, key].join('+');
}

const RECORDING = 'recording';

/** Whether a key press is being recorded: then it runs no command. */
export function isRecordingKeys({ target }: KeyboardEvent): boolean {
  return target instanceof Element && target.classList.contains(RECORDING);
}

/**
 * Waits for a key press on a button that has the focus. Escape, a second click and whatever takes the focus away end it
 * without keys. Answers the function that ends it from outside.
 */
export function recordKeys(
  button: HTMLButtonElement,
  isMac: boolean,
  ended: (accelerator: string | null) => void,
): () => void {
  const listeners = new AbortController();
  const { signal } = listeners;
  const finish = (accelerator: string | null): void => {
    if (signal.aborted) return;
    listeners.abort();
    button.classList.remove(RECORDING);
    ended(accelerator);
  };
  button.classList.add(RECORDING);
  button.focus();
  button.addEventListener(
    'keydown',
    (event) => {
      const accelerator = acceleratorFromEvent(event, isMac);
      // Tab alone leads on to the next control, and so ends the recording.
      if (event.code === 'Tab' && accelerator === null) return;
      event.preventDefault();
      event.stopPropagation();
      if (event.code === 'Escape' || accelerator !== null) finish(accelerator);
    },
    { signal },
  );
  button.addEventListener('blur', () => finish(null), { signal });
  return () => finish(null);
}
