import type { Remove } from './values.ts';

/**
 * One end of a channel. Messages of one port arrive in the order sent, never in the sender's turn; between ports there
 * is no order, and a congested one holds up no other. Values are those of `Clone`, with `ArrayBuffer` and without
 * `BulkText`, and are copied when they are posted.
 *
 * In a page the end is a real `MessagePort`, which can go on to a worker. It has no close event there. Its `close` is
 * heard here unless it was called in a worker, and a value posted there that can't travel closes the port.
 */
export interface Port {
  /**
   * Throws for a value that can't travel. `ports` are handed over with it: whoever posts them may use them no more.
   * After either end was closed nothing is sent, and the ports are closed.
   */
  post(value: unknown, ports?: readonly Port[]): void;
  /** Messages wait until this is called. */
  start(): void;
  /** What was posted before still arrives. This end hears nothing more, not even `onClose`. */
  close(): void;
  /** What a page sends is unchecked. */
  onMessage(listener: (value: unknown, ports: readonly Port[]) => void): Remove;
  /** Once, behind the last message, when the other end was closed or its page is gone. */
  onClose(listener: () => void): Remove;
}

/** A page that can be given ports. They are closed when its document ends, and at once when it has none. */
export interface PortReceiver {
  /** Arrives in the page's own world as a window message whose source is the window itself, with exactly these ports. */
  postMessage(value: unknown, ports: readonly Port[]): void;
}
