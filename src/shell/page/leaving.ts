import { FOCUS, PING, PONG, POPUP, RESIZED } from '../wire/notes.ts';
import { keepDrop } from './drops.ts';
import type { HostConnection } from './host-connection.ts';

interface NavigateEvent extends Event {
  readonly hashChange: boolean;
  readonly destination: { readonly url: string; readonly sameDocument: boolean };
}

/** Keeps the document in its window: no new windows, no way to addresses that never pass the host. */
export function guardLeaving(connection: HostConnection): void {
  let navigating = false;

  // The host judges every request, but these ask for none.
  const { navigation } = window as unknown as { navigation: EventTarget };
  navigation.addEventListener('navigate', (event) => {
    const { destination } = event as NavigateEvent;
    if (destination.sameDocument) return;
    if (/^https?:/.test(destination.url)) navigating = true;
    else event.preventDefault();
    setTimeout(() => (navigating = false));
  });

  // The host answers the question that this raises, and so can keep a window open.
  window.addEventListener('beforeunload', (event) => {
    if (!navigating) event.preventDefault();
  });

  const openLink = (event: MouseEvent): void => {
    const link = event.composedPath().find((target) => target instanceof HTMLAnchorElement && target.href !== '');
    if (event.defaultPrevented || !(link instanceof HTMLAnchorElement)) return;
    const opensWindow =
      event.button === 1 ||
      event.ctrlKey ||
      event.metaKey ||
      event.shiftKey ||
      !/^(_self|_top|_parent)?$/.test(link.target);
    if (!opensWindow) return;
    event.preventDefault();
    connection.send(POPUP, [link.href]);
  };
  window.addEventListener('click', openLink);
  window.addEventListener('auxclick', openLink);

  // The browser's own menu would offer to reload, to save and to inspect the page.
  window.addEventListener('contextmenu', (event) => event.preventDefault());
  window.addEventListener('dragover', keepDrop);
  window.addEventListener('drop', keepDrop);

  const tellFocus = (): void => connection.send(FOCUS, [document.hasFocus()]);
  window.addEventListener('focus', tellFocus);
  window.addEventListener('blur', tellFocus);
  // A window loses the keyboard a moment before it counts as minimized.
  document.addEventListener('visibilitychange', tellFocus);
  const tellSize = (): void => connection.send(RESIZED, [window.innerWidth, window.innerHeight]);
  window.addEventListener('resize', tellSize);
  // A window that opens in front gets no event of either kind.
  window.addEventListener('load', () => {
    tellSize();
    tellFocus();
  });
  // A move raises no event, so the page looks whenever the host asks whether it still answers.
  let [left, top] = [window.screenX, window.screenY];
  connection.on(PING, () => {
    if (window.screenX !== left || window.screenY !== top) tellSize();
    [left, top] = [window.screenX, window.screenY];
    connection.send(PONG, []);
  });
}
