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
  #text = '';
  #unacknowledged = 0;
  #attached = false;
  #paused = false;
  #finishing = false;
  #discarded = false;
  #wasSilent = false;
  #ended = false;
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
    if (!this.#paused && this.#text.length + this.#unacknowledged >= PTY_HIGH_WATER_CHARS) {
      this.#paused = true;
      this.#ports.source.pause();
      this.#expectAcknowledgement();
    }
    this.#schedule();
  }

  /** The window listens from now on. */
  attach(): void {
    this.#attached = true;
    this.#expectAcknowledgement();
    this.flush();
  }

  acknowledge(units: number): void {
    this.#unacknowledged = Math.max(0, this.#unacknowledged - units);
    this.#expectAcknowledgement();
    this.#goOn();
  }

  /** Sends what waits, as far as the window keeps up. */
  flush(): void {
    this.#cancelFlush?.();
    this.#cancelFlush = undefined;
    while (this.#attached && this.#text !== '' && this.#unacknowledged < PTY_HIGH_WATER_CHARS) {
      let end = Math.min(this.#text.length, PTY_FLUSH_MAX_CHARS);
      if (end < this.#text.length && isHighSurrogate(this.#text.charCodeAt(end - 1))) end -= 1;
      const piece = this.#text.slice(0, end);
      this.#text = this.#text.slice(end);
      this.#unacknowledged += piece.length;
      this.#lastFlushAt = this.#clock.monotonic();
      this.#ports.send(piece);
    }
    if (this.#finishing && this.#text === '' && (this.#attached || this.#discarded)) this.#end();
  }

  /** Resolves once the window was sent everything, which may take as long as the window does. */
  finish(): Promise<void> {
    this.#finishing = true;
    this.#expectAcknowledgement();
    this.flush();
    return this.#sent.promise;
  }

  /** Drops what waits and all that still comes. The source runs free, so that its program can end. */
  discardPending(): void {
    if (this.#discarded) return;
    this.#discarded = true;
    this.#text = '';
    if (this.#paused) this.#ports.source.resume();
    this.#paused = false;
    this.#end();
  }

  #end(): void {
    this.#ended = true;
    this.#cancelFlush?.();
    this.#cancelSilence?.();
    this.#cancelFlush = undefined;
    this.#cancelSilence = undefined;
    this.#sent.resolve();
  }

  /** A first piece goes at once; what follows it closely is gathered, unless it is much. */
  #schedule(): void {
    if (!this.#attached) return;
    const wait = this.#lastFlushAt + TERMINAL_POLICY.stream.ptyFlushIntervalMs - this.#clock.monotonic();
    if (wait <= 0 || this.#text.length >= PTY_FLUSH_MAX_CHARS) this.flush();
    else this.#cancelFlush ??= this.#clock.after(wait, () => this.flush());
  }

  #goOn(): void {
    if (this.#text !== '') this.flush();
    if (!this.#paused || this.#text.length + this.#unacknowledged > PTY_LOW_WATER_CHARS) return;
    this.#paused = false;
    this.#expectAcknowledgement();
    this.#ports.source.resume();
  }

  /** While the window holds the program back, it must say something now and then. */
  #expectAcknowledgement(): void {
    this.#cancelSilence?.();
    this.#cancelSilence = undefined;
    if (!this.#attached || this.#ended || !(this.#paused || this.#finishing)) return;
    this.#cancelSilence = this.#clock.after(
      PTY_ACK_TIMEOUT_MS,
      () => {
        if (!this.#wasSilent) this.#ports.onSilentWindow();
        this.#wasSilent = true;
        this.#unacknowledged = 0;
        this.#expectAcknowledgement();
        this.#goOn();
      },
      { background: true },
    );
  }
}
