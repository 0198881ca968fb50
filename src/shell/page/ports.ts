/*
 * Joins real message ports in a document to binary frames that go out by `transmit` and come in by
 * `accept`. The port table works on the ports through `messagePorts`, which decodes bytes into a
 * value on posting and encodes what a port receives. Deliveries come out of a private channel:
 * without a channel name they go to the page as a window message, otherwise to that channel's
 * listener.
 */
import type { PortDelivery } from '../wire/notes.ts';
import { type Parcel, type PortKind, PortTable } from '../wire/port-table.ts';
import { decodePortValue, encodePortValue } from '../wire/port-values.ts';
import { announceDelivery, lastNoteOf, tellClosing } from './port-closing.ts';

export type PortListener = (value: unknown, ports: readonly MessagePort[]) => void;

export interface DocumentPorts {
  accept(frame: Uint8Array): void;
  /** The bridge's one listener of a channel. */
  on(channel: string, listener: PortListener): void;
  close(): void;
}

/** The page's half of all ports: each is a real `MessageChannel`, of which the shell's world keeps one end. */
export function carryPorts(meeting: string, transmit: (frame: Uint8Array<ArrayBuffer>) => void): DocumentPorts {
  const listeners = new Map<string, PortListener>();
  const { port1: first, port2: deliveries } = new MessageChannel();
  const table = new PortTable('page', messagePorts(lastNoteOf(meeting)), first, transmit);

  deliveries.onmessage = ({ data, ports }: MessageEvent<PortDelivery>) => {
    const [channel, value] = data;
    if (channel === null) {
      // Must come directly before the delivery, because `watchDeliveries` prepares the ports of
      // just the one window message that follows the announcement.
      announceDelivery(meeting);
      window.postMessage(value, '*', [...ports]);
      return;
    }
    for (const port of ports) tellClosing(port, meeting);
    const listener = listeners.get(channel);
    // Ports that nobody listens for are closed at once, and by the `close` from `tellClosing`, so
    // a last note goes out first.
    if (listener) listener(value, ports);
    else for (const port of ports) port.close();
  };

  return {
    accept: (frame) => table.accept(frame),
    on: (channel, listener) => void listeners.set(channel, listener),
    close: () => table.close(),
  };
}

function messagePorts(lastNote: string): PortKind<MessagePort> {
  function listen(port: MessagePort, message: (parcel: Parcel<MessagePort>) => void, closed: () => void): void {
    const end = (): void => {
      close(port);
      closed();
    };
    port.onmessageerror = end;
    port.onmessage = ({ data, ports }) => {
      // Null stands for both ends of a port: its last note, and a value that can't be encoded.
      // Either way the ports that came along are closed too.
      const bytes = data === lastNote ? null : encodeOrNull(data);
      if (bytes) message({ bytes, ports });
      else {
        for (const along of ports) along.close();
        end();
      }
    };
  }

  function close(port: MessagePort): void {
    port.onmessage = null;
    port.close();
  }

  return {
    pair() {
      const { port1, port2 } = new MessageChannel();
      return [port1, port2];
    },
    listen,
    post: (port, { bytes, ports }) => port.postMessage(decodePortValue(bytes), [...ports]),
    close,
  };
}

function encodeOrNull(value: unknown): Uint8Array | null {
  try {
    return encodePortValue(value);
  } catch (error) {
    console.error('[shell] a port is closed over a value that can’t be sent:', String(error));
    return null;
  }
}
