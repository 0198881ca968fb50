import type { IDisposable, Terminal } from '@xterm/xterm';

/**
 * Copies what is selected, while that is wanted. A failure is silent: the person did not ask for this copy, and the next
 * one tells.
 */
export function bindCopyOnSelect(
  term: Pick<Terminal, 'onSelectionChange' | 'hasSelection' | 'getSelection'>,
  enabled: () => boolean,
  write: (text: string) => unknown,
): IDisposable {
  return term.onSelectionChange(async () => {
    if (!enabled() || !term.hasSelection()) return;
    const text = term.getSelection();
    if (text === '') return;
    try {
      await write(text);
    } catch {
      // See above.
    }
  });
}

/** Everything but tabs and line breaks: escape sequences could end the paste early and run the rest as typed. */
const CONTROL_CHARACTERS = /(?![\t\n\r])\p{Cc}/gu;

/**
 * Types pasted text into the program. One that can't tell it from typing runs every line at once, so for several lines
 * the person is asked.
 */
export async function pasteText(
  term: Pick<Terminal, 'modes' | 'paste'>,
  pasted: string,
  confirm: (text: string) => Promise<boolean>,
): Promise<void> {
  const text = pasted.replace(CONTROL_CHARACTERS, '');
  if (text === '') return;
  const runsLines = !term.modes.bracketedPasteMode && /[\n\r]/.test(text.trimEnd());
  if (!runsLines || (await confirm(text))) term.paste(text);
}
