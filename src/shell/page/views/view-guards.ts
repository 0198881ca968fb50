import type { KeyInput } from '#contracts/shared/shell/index.ts';
import { keepDrop } from '../drops.ts';
import { inputOf, isShortcut, keepFromBrowser, latinKeyOf, refuseHistoryButtons } from '../shortcuts.ts';
import { guardZoom } from '../zoom.ts';

/**
 * Keeps the browser from acting on the whole window for what the person does in a view: it would take F5 there for a
 * reload of the window's own page. `left` is told of the shortcuts that the page has no use for.
 */
export function guardInput(left: (input: KeyInput) => void): void {
  const first = (event: KeyboardEvent): void => {
    // A page could make up the keys of any command.
    if (!event.isTrusted || !isShortcut(event)) return;
    if (endsWindow(event)) {
      event.preventDefault();
      left(inputOf(event));
    } else keepFromBrowser(event, () => left(inputOf(event)));
  };
  window.addEventListener('keydown', first, { capture: true });
  window.addEventListener('mouseup', refuseHistoryButtons, { capture: true });
  window.addEventListener('contextmenu', (event) => event.preventDefault(), { capture: true });
  window.addEventListener('dragover', keepDrop);
  window.addEventListener('drop', keepDrop);
  guardZoom();
}

/** Keys that reload, leave or close a window. They are refused before the page can hide them from all later listeners. */
function endsWindow(event: KeyboardEvent): boolean {
  const key = latinKeyOf(event);
  if (/^(f4|f5|browser\w+|close)$/.test(key)) return true;
  if (event.ctrlKey || event.metaKey) return /^[rwq[\]]$/.test(key);
  return event.altKey && /^(arrowleft|arrowright|home)$/.test(key);
}
