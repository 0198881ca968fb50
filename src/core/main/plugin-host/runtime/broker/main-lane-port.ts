import { BROKER_CALL_CODES } from '#contracts/plugin-api/workers/broker-results.ts';
import type { Port } from '#contracts/shared/shell/index.ts';
import type { PluginLanePort, PluginLanePortEvent } from '#core/shared/plugin-api/lanes/ports.ts';

/** A port of the shell as a lane end uses it. `onGone` hears that the other side has closed, never this one. */
export class PluginMainLanePort implements PluginLanePort {
  onmessage: ((event: PluginLanePortEvent) => void) | null = null;
  onmessageerror: ((event: never) => void) | null = null;
  readonly #port: Port;
  #closed = false;

  constructor(port: Port, onGone: () => void) {
    this.#port = port;
    port.onMessage((data, along) => {
      // No frame brings any.
      for (const stray of along) stray.close();
      this.onmessage?.({ data });
    });
    port.onClose(() => {
      if (this.#closed) return;
      this.close();
      onGone();
    });
  }

  postMessage(message: unknown): void {
    if (this.#closed) throw new Error(BROKER_CALL_CODES.stopped);
    this.#port.post(message);
  }

  start(): void {
    if (!this.#closed) this.#port.start();
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.onmessage = null;
    this.onmessageerror = null;
    this.#port.close();
  }
}
