import { TERMINAL_POLICY } from '#core/shared/terminal/policy.ts';
import { type CancelTimer, type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';

const INTERRUPT = '\u0003';
/** Ends a paste for programs that want to know where it ends. */
const PASTE_END = '\u001B[201~';

/** The longest character in UTF-8. */
const MAX_CHARACTER_BYTES = 4;

/** Cuts a text into pieces of at most so many UTF-8 bytes, never inside a character. */
export function splitPtyInput(text: string, chunkBytes: number): string[] {
  const limit = Math.max(MAX_CHARACTER_BYTES, chunkBytes);
  const pieces: string[] = [];
  let start = 0;
  let bytes = 0;
  for (let at = 0; at < text.length;) {
    const code = text.codePointAt(at)!;
    const size = code < 0x80 ? 1 : code < 0x8_00 ? 2 : code < 0x1_00_00 ? 3 : 4;
    if (bytes + size > limit) {
      pieces.push(text.slice(start, at));
      start = at;
      bytes = 0;
    }
    bytes += size;
    at += code < 0x1_00_00 ? 1 : 2;
  }
  if (start < text.length) pieces.push(text.slice(start));
  return pieces;
}

export interface InputQueuePorts {
  readonly write: (input: string | Uint8Array) => void;
  /** Told once when a piece could not be written. What waits behind it is dropped, and all later input. */
  readonly onFailed: (error: unknown) => void;
  readonly clock?: Clock;
  readonly chunkBytes?: number;
  readonly paceMs?: number;
}

/** A terminal's input on its way to the program: small pieces with pauses, the first one at once. */
export class PtyInputQueue {
  readonly #ports: InputQueuePorts;
  readonly #clock: Clock;
  readonly #chunkBytes: number;
  readonly #paceMs: number;
  #pending: (string | Uint8Array)[] = [];
  #next = 0;
  #cancelTimer: CancelTimer | undefined;
  #lastWriteAt = -Infinity;
  #disposed = false;

  constructor(ports: InputQueuePorts) {
    this.#ports = ports;
    this.#clock = ports.clock ?? systemClock;
    this.#chunkBytes = ports.chunkBytes ?? TERMINAL_POLICY.stream.ptyInputChunkBytes;
    this.#paceMs = ports.paceMs ?? TERMINAL_POLICY.stream.ptyInputPaceMs;
  }

  get idle(): boolean {
    return this.#next === this.#pending.length && this.#cancelTimer === undefined;
  }

  write(text: string): void {
    if (this.#disposed) return;
    if (text === INTERRUPT) this.#cutPaste();
    for (const piece of splitPtyInput(text, this.#chunkBytes)) this.#pending.push(piece);
    this.#drain();
  }

  /** Queues what is no text, as one piece. */
  writeBytes(bytes: Uint8Array): void {
    if (this.#disposed) return;
    this.#pending.push(bytes);
    this.#drain();
  }

  dispose(): void {
    this.#disposed = true;
    this.#pending = [];
    this.#next = 0;
    this.#cancelTimer?.();
    this.#cancelTimer = undefined;
  }

  /** A person who interrupts does not want to wait for the rest of what they pasted. */
  #cutPaste(): void {
    const texts = this.#pending.map((piece) => (typeof piece === 'string' ? piece : ''));
    const written = texts[this.#next - 1] ?? '';
    const whole = written + texts.slice(this.#next).join('');
    const end = whole.lastIndexOf(PASTE_END);
    // The program must learn that the paste is over, or it would take the next keys for pasted text.
    this.#pending = end < 0 ? [] : [whole.slice(Math.max(end, written.length), end + PASTE_END.length)].filter(Boolean);
    this.#next = 0;
  }

  #drain(): void {
    if (this.#disposed || this.#cancelTimer) return;
    const piece = this.#pending[this.#next];
    if (piece === undefined) return;
    const now = this.#clock.monotonic();
    const wait = this.#lastWriteAt + this.#paceMs - now;
    if (wait > 0) {
      this.#drainAfter(wait);
      return;
    }
    this.#lastWriteAt = now;
    try {
      this.#ports.write(piece);
    } catch (error) {
      this.dispose();
      this.#ports.onFailed(error);
      return;
    }
    this.#next += 1;
    if (this.#next < this.#pending.length) {
      this.#drainAfter(this.#paceMs);
    } else {
      this.#pending = [];
      this.#next = 0;
    }
  }

  #drainAfter(delayMs: number): void {
    this.#cancelTimer = this.#clock.after(delayMs, () => {
      this.#cancelTimer = undefined;
      this.#drain();
    });
  }
}
