/*
 * Lets a test read a port as a list of what came or as promises of what comes next. One lasting
 * listener gathers values and ports, and short-lived ones serve those who wait.
 */
import type { Port } from '#contracts/shared/shell/index.ts';

export interface ListenedPort {
  readonly port: Port;
  /** All that has arrived. */
  readonly values: unknown[];
  /**
   * Ports that came along with the values, in one flat list.
   */
  readonly ports: Port[];
  readonly closed: Promise<void>;
  /**
   * Waits for a value that arrives after the call; earlier ones are found in `values`. Rejects
   * when the port closes first.
   */
  next(): Promise<unknown>;
  /** Posts a value and answers the next that arrives. */
  ask(value: unknown, ports?: readonly Port[]): Promise<unknown>;
}

/** Starts a port and keeps what arrives there. */
export function listenTo(port: Port): ListenedPort {
  const values: unknown[] = [];
  const ports: Port[] = [];
  port.onMessage((value, along) => {
    values.push(value);
    ports.push(...along);
  });
  const closed = new Promise<void>((resolve) => port.onClose(resolve));
  // Comes after the listeners above are in place, so that they get the first message too.
  port.start();
  const next = (): Promise<unknown> =>
    new Promise((resolve, reject) => {
      const remove = port.onMessage((value) => {
        remove();
        resolve(value);
      });
      // Ends a wait that no message would end; once a value has resolved the promise, this changes
      // nothing.
      void closed.then(() => reject(new Error('The port is closed')));
    });
  const ask = (value: unknown, along?: readonly Port[]): Promise<unknown> => {
    port.post(value, along);
    return next();
  };
  return { port, values, ports, closed, next, ask };
}
