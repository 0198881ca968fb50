import { closeSync, constants, openSync, writeSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { MARKER_RETRY_MS } from '../limits.ts';

/** The shell's terminal. It is opened for each write: held open, it would not tell the host of the shell's end. */
export class TerminalDevice {
  readonly #path: string;

  constructor(path: string) {
    this.#path = path;
  }

  /** Resolves once the terminal has taken all of it, however long its output is held back. */
  async print(text: string): Promise<void> {
    const device = openSync(this.#path, constants.O_WRONLY | constants.O_NOCTTY | constants.O_NONBLOCK);
    try {
      for (let rest = Buffer.from(text); rest.length > 0;) {
        try {
          rest = rest.subarray(writeSync(device, rest));
        } catch (error) {
          if ((error as NodeJS.ErrnoException).code !== 'EAGAIN') throw error;
          await delay(MARKER_RETRY_MS);
        }
      }
    } finally {
      closeSync(device);
    }
  }
}
