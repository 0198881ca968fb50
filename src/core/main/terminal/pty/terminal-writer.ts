import { writeSync } from 'node:fs';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import { errorCode } from '../../filesystem/file-errors.ts';
import { INPUT_RETRY_MS } from './limits.ts';

/**
 * Writes to a terminal whose program may not read for a while. The runtime's own stream would hold the
 * whole process until it does.
 */
export class TerminalWriter {
  readonly #fd: number;
  readonly #clock: Clock;
  #waiting: Uint8Array[] = [];
  #cancelRetry: CancelTimer | undefined;
  #failure: unknown;

  constructor(fd: number, clock: Clock) {
    this.#fd = fd;
    this.#clock = clock;
  }

  /** Throws once something could not be written. */
  write(input: string | Uint8Array): void {
    this.#waiting.push(Buffer.from(input));
    if (!this.#cancelRetry) this.#drain();
    if (this.#failure !== undefined) throw this.#failure;
  }

  /** Drops what waits. Call it before the terminal is closed: its number may then be another file's. */
  close(): void {
    this.#cancelRetry?.();
    this.#cancelRetry = undefined;
    this.#waiting = [];
    this.#failure ??= new Error('The terminal is closed');
  }

  #drain(): void {
    this.#cancelRetry = undefined;
    try {
      for (let next = this.#waiting[0]; next && this.#failure === undefined; next = this.#waiting[0]) {
        const written = writeSync(this.#fd, next);
        if (written < next.length) this.#waiting[0] = next.subarray(written);
        else this.#waiting.shift();
      }
    } catch (error) {
      if (errorCode(error) === 'EAGAIN') this.#cancelRetry = this.#clock.after(INPUT_RETRY_MS, () => this.#drain());
      else this.#failure = error;
    }
  }
}
