export interface TerminalStreamPorts {
  /** Draws output; `done` is called once the emulator has parsed it. */
  readonly write: (data: string, done: () => void) => void;
  /** Tells the host that so many units were drawn, so that it sends more. */
  readonly ack: (chars: number) => void;
}

/** Output on its way into the emulator: every unit of it is acknowledged as soon as it is parsed. */
export class TerminalStream {
  readonly #ports: TerminalStreamPorts;
  /** For each piece that is not parsed yet, what waits for it. */
  readonly #unparsed: (() => void)[][] = [];
  #disposed = false;

  constructor(ports: TerminalStreamPorts) {
    this.#ports = ports;
  }

  push(data: string): void {
    this.#unparsed.push([]);
    this.#ports.write(data, () => {
      const waiting = this.#unparsed.shift() ?? [];
      if (this.#disposed) return;
      this.#ports.ack(data.length);
      for (const tell of waiting) {
        // Thrown into the emulator, an error would stop its parsing for good.
        try {
          tell();
        } catch (error) {
          console.error('[terminal] a step after drawing failed:', error);
        }
      }
    });
  }

  /** Calls back once everything pushed so far is parsed, and nothing of what is pushed later. */
  drain(callback: () => void): void {
    const last = this.#unparsed.at(-1);
    if (last) last.push(callback);
    else callback();
  }

  dispose(): void {
    this.#disposed = true;
  }
}
