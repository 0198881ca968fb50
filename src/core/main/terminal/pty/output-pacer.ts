import {
  PTY_ACK_TIMEOUT_MS,
  PTY_FLUSH_MAX_CHARS,
  PTY_HIGH_WATER_CHARS,
  PTY_LOW_WATER_CHARS,
} from '#contracts/shared/channels/terminal.ts';
import { type CancelTimer, type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import { TERMINAL_POLICY } from '#core/shared/terminal/policy.ts';

export interface OutputPacerPorts {
  readonly send: (text: string) => void;
  /** Where the output comes from. */
  readonly source: { pause(): void; resume(): void };
  /** Told once when the window did not acknowledge its output in time. */
  readonly onSilentWindow: () => void;
  readonly clock?: Clock;
}

const isHighSurrogate = (unit: number): boolean => unit >= 0xd8_00 && unit <= 0xdb_ff;

/**
 * A terminal's output on its way to the window. Nothing leaves before the window is attached, and no
 * more than the window keeps up with: beyond that the program waits, and nothing is ever dropped.
 */
export class OutputPacer {
  readonly #ports: OutputPacerPorts;
  readonly #clock: Clock;
  readonly #sent = Promise.withResolvers<void>();
  /** What is told between the pieces of text, each when so many units have been sent. */
  #messages: { readonly at: number; readonly send: () => void }[] = [];
  #text = '';
  #sentUnits = 0;
  #unacknowledged = 0;
  #attached = false;
  #paused = false;
  #finishing = false;
  #discarded = false;
  #wasSilent = false;
  #lastFlushAt = -Infinity;
  #cancelFlush: CancelTimer | undefined;
  #cancelSilence: CancelTimer | undefined;

  constructor(ports: OutputPacerPorts) {
    this.#ports = ports;
    this.#clock = ports.clock ?? systemClock;
  }

  queueVisible(text: string): void {
    if (this.#discarded || text === '') return;
    this.#text += text;
    this.#schedule();
    if (this.#paused || this.#text.length < PTY_LOW_WATER_CHARS) return;
    this.#paused = true;
    this.#ports.source.pause();
  }

  /** Has something sent after all text queued so far, and before any that follows. */
  queueMessage(send: () => void): void {
    this.#messages.push({ at: this.#sentUnits + this.#text.length, send });
    this.flush();
    // What follows is a prompt or a command's first output, and a person waits for it.
    this.#lastFlushAt = -Infinity;
  }

  /** The window listens from now on. */
  attach(): void {
    this.#attached = true;
    this.flush();
  }

  acknowledge(units: number): void {
    this.#unacknowledged = Math.max(0, this.#unacknowledged - units);
    this.#stopWaiting();
    this.#schedule();
  }

  /** Sends what waits, as far as the window keeps up. */
  flush(): void {
    this.#cancelFlush?.();
    this.#cancelFlush = undefined;
    this.#send(1);
  }

  /** Resolves once the window was sent everything, which may take as long as the window does. */
  finish(): Promise<void> {
    this.#finishing = true;
    this.flush();
    return this.#sent.promise;
  }

  /** Drops what waits and all that still comes. The source runs free, so that its program can end. */
  discardPending(): void {
    this.#discarded = true;
    this.#text = '';
    this.#messages = [];
    this.#cancelFlush?.();
    this.#stopWaiting();
    this.#goOn();
    this.#sent.resolve();
  }

  /** A first piece goes at once. What follows it closely is gathered, unless it fills a whole one. */
  #schedule(): void {
    this.#send(PTY_FLUSH_MAX_CHARS);
    if (!this.#attached || this.#text === '' || this.#cancelFlush) return;
    const wait = this.#lastFlushAt + TERMINAL_POLICY.stream.ptyFlushIntervalMs - this.#clock.monotonic();
    if (wait <= 0) this.flush();
    else this.#cancelFlush = this.#clock.after(wait, () => this.flush());
  }

  /** Sends pieces for as long as there is enough for one and the window keeps up. */
  #send(leastUnits: number): void {
    if (!this.#attached) return;
    this.#sendDueMessages();
    while (this.#text.length >= leastUnits && this.#unacknowledged < PTY_HIGH_WATER_CHARS) {
      const available = Math.min(this.#text.length, (this.#messages[0]?.at ?? Infinity) - this.#sentUnits);
      let end = Math.min(available, PTY_FLUSH_MAX_CHARS);
      if (end < available && isHighSurrogate(this.#text.charCodeAt(end - 1))) end -= 1;
      const piece = this.#text.slice(0, end);
      this.#text = this.#text.slice(end);
      this.#unacknowledged += piece.length;
      this.#lastFlushAt = this.#clock.monotonic();
      this.#sentUnits += piece.length;
      this.#ports.send(piece);
      this.#sendDueMessages();
    }
    if (this.#text.length < PTY_LOW_WATER_CHARS) this.#goOn();
    if (this.#text === '') {
      if (this.#finishing) this.#sent.resolve();
    } else if (this.#unacknowledged >= PTY_HIGH_WATER_CHARS) {
      this.#cancelSilence ??= this.#clock.after(PTY_ACK_TIMEOUT_MS, () => this.#giveUpWaiting(), { background: true });
    }
  }

  #sendDueMessages(): void {
    while (this.#messages[0]?.at === this.#sentUnits) this.#messages.shift()?.send();
  }

  #goOn(): void {
    if (!this.#paused) return;
    this.#paused = false;
    this.#ports.source.resume();
  }

  #stopWaiting(): void {
    this.#cancelSilence?.();
    this.#cancelSilence = undefined;
  }

  #giveUpWaiting(): void {
    if (!this.#wasSilent) this.#ports.onSilentWindow();
    this.#wasSilent = true;
    this.acknowledge(this.#unacknowledged);
  }
}
