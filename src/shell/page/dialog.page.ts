// Runs before the scripts of the shell's own dialogs, which are alone in their windows.
import { isShortcut } from './shortcuts.ts';

/** The browser calls the host with what this is given. */
declare const shellDialogSend: (json: string) => void;

interface ShellDialogPage {
  send(value: unknown): void;
  onMessage: ((value: unknown) => void) | null;
}

const page: ShellDialogPage = { send: (value) => shellDialogSend(JSON.stringify(value)), onMessage: null };
Object.assign(globalThis, { shellDialog: page });

window.addEventListener('keydown', (event) => {
  if (isShortcut(event)) event.preventDefault();
});
window.addEventListener('contextmenu', (event) => event.preventDefault());
