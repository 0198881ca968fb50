import type { KeyInput, KeyPattern } from '#contracts/shared/shell/index.ts';
import { isStoppedKey } from '../wire/key-patterns.ts';
import { KEY_LEFT, KEY_STOPPED, STOP_KEYS } from '../wire/notes.ts';
import type { HostConnection } from './host-connection.ts';
import { isShortcut } from './shortcuts.ts';

/**
 * Keeps keys from the page that the host's guard names, and from the browser all its own shortcuts
 * (new window, reload, print, …) that the page leaves alone. Those may belong to the application menu.
 */
export function guardKeys(connection: HostConnection): void {
  let stopped: readonly KeyPattern[] = [];
  connection.on(STOP_KEYS, (...patterns) => {
    stopped = patterns as unknown as readonly KeyPattern[];
  });

  const last = (event: KeyboardEvent): void => {
    if (event.defaultPrevented || !isShortcut(event)) return;
    event.preventDefault();
    connection.send(KEY_LEFT, [inputOf(event)]);
  };

  // The first of all listeners. It moves the last one behind whatever the page added meanwhile.
  const first = (event: KeyboardEvent): void => {
    window.removeEventListener('keydown', last);
    if (isStoppedKey(stopped, inputOf(event))) {
      event.preventDefault();
      event.stopImmediatePropagation();
      connection.send(KEY_STOPPED, [inputOf(event)]);
    } else window.addEventListener('keydown', last);
  };
  window.addEventListener('keydown', first, { capture: true });
}

function inputOf({
  key,
  code,
  ctrlKey,
  metaKey,
  shiftKey,
  altKey,
}: KeyboardEvent): KeyInput & Record<string, string | boolean> {
  return { key, code, control: ctrlKey, meta: metaKey, shift: shiftKey, alt: altKey };
}
