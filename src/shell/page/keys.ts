import type { KeyPattern } from '#contracts/shared/shell/index.ts';
import { isStoppedKey } from '../wire/key-patterns.ts';
import { KEY_LEFT, KEY_STOPPED, STOP_KEYS } from '../wire/notes.ts';
import type { HostConnection } from './host-connection.ts';
import { inputOf, isShortcut, keepFromBrowser, refuseHistoryButtons } from './shortcuts.ts';

/**
 * Keeps keys from the page that the host's guard names, and from the browser all its own shortcuts
 * (new window, reload, print, …) that the page leaves alone. Those may belong to the application menu.
 */
export function guardKeys(connection: HostConnection): void {
  let stopped: readonly KeyPattern[] = [];
  let takers: string | undefined;
  connection.on(STOP_KEYS, (patterns, selector) => {
    stopped = patterns as unknown as readonly KeyPattern[];
    takers = selector as string | undefined;
  });

  const isTaken = ({ target }: KeyboardEvent): boolean =>
    takers !== undefined && target instanceof Element && target.closest(takers) !== null;

  const first = (event: KeyboardEvent): void => {
    const input = inputOf(event);
    if (isStoppedKey(stopped, input) && !isTaken(event)) {
      event.preventDefault();
      event.stopImmediatePropagation();
      connection.send(KEY_STOPPED, [input]);
    } else if (isShortcut(event)) keepFromBrowser(event, () => connection.send(KEY_LEFT, [input]));
  };
  window.addEventListener('keydown', first, { capture: true });
  window.addEventListener('mouseup', refuseHistoryButtons, { capture: true });
}
