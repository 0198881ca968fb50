export interface TerminalStreamPorts {
  /** Draws output; `done` is called once the emulator has parsed it. */
  readonly write: (data: string, done: () => void) => void;
  /** Tells the host that so many units were drawn, so that it sends more. */
  readonly ack: (chars: number) => void;
}

/** Output on its way into the emulator: every unit of it is acknowledged as soon as it is parsed. */
export class TerminalStream {
  readonly #ports: TerminalStreamPorts;
  #unparsed = 0;
  #onDrained: (() => void)[] = [];
  #disposed = false;

  constructor(ports: TerminalStreamPorts) {
    this.#ports = ports;
  }

  push(data: string): void {
    this.#unparsed += 1;
    this.#ports.write(data, () => {
      this.#unparsed -= 1;
      if (this.#disposed) return;
      this.#ports.ack(data.length);
      if (this.#unparsed === 0) for (const tell of this.#onDrained.splice(0)) tell();
    });
  }

  /** Calls back once everything pushed so far is parsed. */
  drain(callback: () => void): void {
    if (this.#unparsed === 0) callback();
    else this.#onDrained.push(callback);
  }

  dispose(): void {
    this.#disposed = true;
    this.#onDrained = [];
  }
}
