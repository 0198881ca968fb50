import type { KeyInput } from '#contracts/shared/shell/index.ts';
import { GUARDS_FIELD } from '../../wire/view-notes.ts';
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
  guardActivity();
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

/**
 * A key allows a page to take the keyboard for some seconds. It must not where the page went by itself: it may have done so
 * while the person was typing beside it, and would go on by each key that it gets. A person goes to a frame by a press or Tab.
 */
function guardActivity(): void {
  let isEntered = false;
  const listen = (type: string, act: (event: Event & { readonly key?: string }) => void): void =>
    window.addEventListener(type, (event) => event.isTrusted && act(event), { capture: true });
  listen('pointerdown', () => (isEntered = true));
  listen('keyup', ({ key }) => (isEntered ||= key === 'Tab'));
  listen('blur', ({ target }) => (isEntered &&= target !== window));
  listen('keydown', () => isEntered || endActivation());
}

/** Inside a frame only a field for files uses up what the person's input allowed. The host opens no dialog for this one. */
function endActivation(): void {
  if (!navigator.userActivation.isActive) return;
  const field = document.createElement('input');
  field.type = 'file';
  field.setAttribute(GUARDS_FIELD, '');
  field.showPicker();
}
