import type { Remove, Veto } from '#contracts/shared/shell/index.ts';
import { Emitter } from './emitter.ts';
import { askVeto } from './veto.ts';

interface Events {
  'before-quit': [quit: Veto];
  'will-quit': [quit: Veto];
}

export interface QuitPorts {
  windows(): readonly { tryClose(): boolean }[];
  /** Ends the process. */
  end(): void;
}

/** The way out: `before-quit`, a close of every window, `will-quit`, the end. Each may stop it. */
export class QuitSequence {
  readonly #ports: QuitPorts;
  readonly #events = new Emitter<Events>();
  #isClosing = false;

  constructor(ports: QuitPorts) {
    this.#ports = ports;
  }

  on(event: keyof Events, listener: (quit: Veto) => void): Remove {
    return this.#events.on(event, listener);
  }

  start(): void {
    if (!askVeto((quit) => this.#events.emit('before-quit', quit))) return;
    this.#isClosing = this.#ports.windows().every((window) => window.tryClose());
    if (this.#isClosing && this.#ports.windows().length === 0) this.#finish();
  }

  /** Goes on when a quit closed the last window, and begins one when a person did. */
  lastWindowClosed(): void {
    if (this.#isClosing) this.#finish();
    else this.start();
  }

  #finish(): void {
    this.#isClosing = false;
    if (askVeto((quit) => this.#events.emit('will-quit', quit))) this.#ports.end();
  }
}
