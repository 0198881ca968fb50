import type { DebugSessionEvent } from '#contracts/shared/debug/records.ts';
import { type CancelTimer, type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';

/** A program may print a thousand times as often, and a window that heard of each would be slow to type in. */
export const OUTPUT_INTERVAL_MS = 50;

/**
 * What the sessions of a window tell it. A first piece of output goes at once, and what follows it closely is gathered.
 * Anything else takes along all that was printed before it.
 */
export class DebugEventBatches {
  readonly #send: (events: readonly DebugSessionEvent[]) => void;
  readonly #clock: Clock;
  #waiting: DebugSessionEvent[] = [];
  #sentAt = -Infinity;
  #cancelFlush: CancelTimer | undefined;

  constructor(send: (events: readonly DebugSessionEvent[]) => void, clock = systemClock) {
    this.#send = send;
    this.#clock = clock;
  }

  add(event: DebugSessionEvent): void {
    const joined = joinedOutput(this.#waiting.at(-1), event);
    if (joined) this.#waiting.pop();
    this.#waiting.push(joined ?? event);
    const wait = event.kind === 'output' ? this.#sentAt + OUTPUT_INTERVAL_MS - this.#clock.monotonic() : 0;
    if (wait <= 0) this.flush();
    else this.#cancelFlush ??= this.#clock.after(wait, () => this.flush());
  }

  /** Before an answer that must not overtake what was printed. */
  flush(): void {
    this.#cancelFlush?.();
    this.#cancelFlush = undefined;
    if (this.#waiting.length === 0) return;
    this.#sentAt = this.#clock.monotonic();
    this.#send(this.#waiting.splice(0));
  }
}

function joinedOutput(before: DebugSessionEvent | undefined, event: DebugSessionEvent): DebugSessionEvent | undefined {
  if (before?.kind !== 'output' || event.kind !== 'output') return undefined;
  const isOfOne = before.sessionId === event.sessionId && before.category === event.category;
  return isOfOne ? { ...before, text: before.text + event.text } : undefined;
}
