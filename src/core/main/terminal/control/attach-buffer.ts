/*
 * Buffers events while nobody listens, replays them oldest first on `attach`, and from then on
 * calls the listener directly. Ending the listening starts the buffering again, so another
 * listener can attach; `dispose` drops what is left and is final.
 */
import { MAX_TERMINAL_CONTROL_BUFFERED_EVENTS } from '../pty/limits.ts';

/** Keeps events, in order and within a bound, until their one listener is there. */
export class TerminalControlAttachBuffer<Event> {
  readonly #limit: number;
  #listener: ((event: Event) => void) | undefined;
  #buffered: Event[] = [];
  #disposed = false;
  #draining = false;

  constructor(limit = MAX_TERMINAL_CONTROL_BUFFERED_EVENTS) {
    if (!Number.isSafeInteger(limit) || limit < 1) throw new RangeError('invalid terminal attach buffer limit');
    this.#limit = limit;
  }

  get size(): number {
    return this.#buffered.length;
  }

  /** False when the event was dropped. */
  push(event: Event): boolean {
    if (this.#disposed || this.size >= this.#limit) return false;
    // An event pushed from inside the replay joins the queue's end, or it would overtake older
    // ones still waiting there.
    if (this.#listener && !this.#draining) this.#listener(event);
    else this.#buffered.push(event);
    return true;
  }

  /** Answers the end of listening. */
  attach(listener: (event: Event) => void): () => void {
    if (this.#disposed) throw new Error('terminal attach buffer is disposed');
    if (this.#listener) throw new Error('terminal attach buffer already has a listener');
    this.#listener = listener;
    this.#draining = true;
    try {
      while (this.size > 0) listener(this.#buffered.shift() as Event);
    } finally {
      this.#draining = false;
    }
    return () => {
      // A listener attached since then stays when an earlier one's end is called again.
      if (this.#listener === listener) this.#listener = undefined;
    };
  }

  dispose(): void {
    this.#disposed = true;
    this.#listener = undefined;
    this.#buffered = [];
  }
}
