// A `MessagePort` tells nobody that it was closed. So each one that the shell delivers gets a `close` of its own, which
// first posts a last note.
const { apply, defineProperty } = Reflect;
const { postMessage, close } = MessagePort.prototype;
const { addEventListener } = EventTarget.prototype;

export function lastNoteOf(meeting: string): string {
  return `closed ${meeting}`;
}

/** Also for every port that arrives over this one. */
export function tellClosing(port: MessagePort, meeting: string): void {
  defineProperty(port, 'close', {
    value() {
      apply(postMessage, port, [lastNoteOf(meeting)]);
      apply(close, port, []);
    },
  });
  const follow = ({ ports }: MessageEvent): void => {
    for (const along of ports) tellClosing(along, meeting);
  };
  apply(addEventListener, port, ['message', follow]);
}

/** In the shell's world: says that the next window message is a delivery. */
export function announceDelivery(meeting: string): void {
  window.postMessage(meeting, '*');
}

/** In the page's own world, before its first script: prepares the ports of deliveries before the page sees them. */
export function watchDeliveries(meeting: string): void {
  let isAnnounced = false;
  const watch = (event: MessageEvent): void => {
    if (event.source !== window) return;
    if (isAnnounced) for (const port of event.ports) tellClosing(port, meeting);
    isAnnounced = event.data === meeting;
    if (isAnnounced) event.stopImmediatePropagation();
  };
  window.addEventListener('message', watch, { capture: true });
}
