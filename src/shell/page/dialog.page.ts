// Runs before the scripts of the shell's own dialogs, which are alone in their windows.
import { isShortcut, keepFromBrowser, refuseHistoryButtons } from './shortcuts.ts';
import { guardZoom } from './zoom.ts';

/** The browser calls the host with what this is given. */
declare const shellDialogSend: (json: string) => void;

interface ShellDialogPage {
  send(value: unknown): void;
  onMessage: ((value: unknown) => void) | null;
}

const page: ShellDialogPage = { send: (value) => shellDialogSend(JSON.stringify(value)), onMessage: null };
Object.assign(globalThis, { shellDialog: page });

window.addEventListener('keydown', (event) => isShortcut(event) && keepFromBrowser(event, () => {}), { capture: true });
window.addEventListener('mouseup', refuseHistoryButtons, { capture: true });
window.addEventListener('contextmenu', (event) => event.preventDefault());
guardZoom();
