import type { Platform } from '#contracts/shared/settings/accelerators.ts';
import { RUNNING_TERMINAL } from '#contracts/shared/terminal/running-terminal.ts';

/** What a key press in a terminal means besides input for its program. */
export type TerminalKey = 'copy' | 'find' | 'browser' | 'workbench';

/**
 * On macOS the command key serves the application, and the browser does the rest. Elsewhere the keys that every terminal
 * knows hold: with Control and Shift.
 */
export function terminalKey(event: KeyboardEvent, platform: Platform, hasSelection: boolean): TerminalKey | undefined {
  const { altKey, code, ctrlKey, key, metaKey, shiftKey } = event;
  if (altKey || metaKey || !ctrlKey) return undefined;
  if (key === 'Tab' || (!shiftKey && (key === 'PageUp' || key === 'PageDown'))) return 'workbench';
  if (platform === 'darwin') return undefined;
  if (shiftKey) return ({ KeyC: 'copy', KeyV: 'browser', KeyF: 'find' } as const)[code];
  if (platform !== 'win32') return undefined;
  if (code === 'KeyV') return 'browser';
  return code === 'KeyC' && hasSelection ? 'copy' : undefined;
}

/**
 * Whether a key press belongs to a running program in a terminal, although the workbench has a command for it: what
 * shells and full-screen programs know, and copy, paste and find in the terminal itself.
 */
export function isTakenByTerminal(event: KeyboardEvent, platform: Platform): boolean {
  if (!(event.target instanceof Element) || !event.target.closest(RUNNING_TERMINAL)) return false;
  const { altKey, code, ctrlKey, metaKey, shiftKey } = event;
  if (metaKey || code === 'Backquote') return false;
  // A browser's keys for reloading go to the program only when no command applies.
  if (code === 'F5' || (ctrlKey && code === 'KeyR')) return false;
  if (ctrlKey) return (!shiftKey && !altKey) || terminalKey(event, platform, false) !== undefined;
  return !shiftKey;
}

/** Control with a slash is the unit separator in every terminal, undo in shells; the emulator sends nothing for it. */
export function isUnitSeparator({ altKey, ctrlKey, key, metaKey }: KeyboardEvent): boolean {
  return ctrlKey && !altKey && !metaKey && key === '/';
}
