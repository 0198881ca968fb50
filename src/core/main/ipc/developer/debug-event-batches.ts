import { MAX_DEBUG_CONSOLE_CHARS } from '#contracts/shared/debug/limits.ts';
import type { DebugSessionEvent } from '#contracts/shared/debug/records.ts';
import { type CancelTimer, type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';

/** A program may print a thousand times as often, and a window that heard of each would be slow to type in. */
export const OUTPUT_INTERVAL_MS = 50;
/** For a window that does not answer, as while it starts anew. */
export const UNSEEN_INTERVAL_MS = 1000;

type Output = Extract<DebugSessionEvent, { kind: 'output' }>;

/**
 * What the sessions of a window tell it. A first piece of output goes at once, and what follows it closely is gathered.
 * Anything else takes along all that was printed before it, and must not queue behind a flood: a window that is behind
 * gets no more output until it has caught up, and then no more than its console keeps.
 */
export class DebugEventBatches {
  readonly #send: (events: readonly DebugSessionEvent[]) => void;
  readonly #clock: Clock;
  #waiting: Output[] = [];
  #waitingChars = 0;
  #sentAt = -Infinity;
  #isBehind = false;
  #cancelFlush: CancelTimer | undefined;

  constructor(send: (events: readonly DebugSessionEvent[]) => void, clock = systemClock) {
    this.#send = send;
    this.#clock = clock;
  }

  add(event: DebugSessionEvent): void {
    if (event.kind !== 'output') return this.flush(event);
    const joined = joinedOutput(this.#waiting.at(-1), event);
    if (joined) this.#waiting.pop();
    this.#waiting.push(joined ?? event);
    this.#waitingChars += event.text.length;
    if (this.#waitingChars > 2 * MAX_DEBUG_CONSOLE_CHARS) this.#dropPassed();
    if (!this.#cancelFlush) this.#schedule();
  }

  /** The window has dealt with a message. */
  seen(): void {
    this.#isBehind = false;
    if (this.#waiting.length > 0) this.#schedule();
  }

  /** Before an answer that must not overtake what was printed. */
  flush(...news: readonly DebugSessionEvent[]): void {
    this.#cancelFlush?.();
    this.#cancelFlush = undefined;
    if (this.#waitingChars > MAX_DEBUG_CONSOLE_CHARS) this.#dropPassed();
    const events = [...this.#waiting.splice(0), ...news];
    this.#waitingChars = 0;
    if (events.length === 0) return;
    this.#sentAt = this.#clock.monotonic();
    this.#isBehind = true;
    this.#send(events);
  }

  #schedule(): void {
    this.#cancelFlush?.();
    const interval = this.#isBehind ? UNSEEN_INTERVAL_MS : OUTPUT_INTERVAL_MS;
    const wait = this.#sentAt + interval - this.#clock.monotonic();
    if (wait <= 0) this.flush();
    else this.#cancelFlush = this.#clock.after(wait, () => this.flush());
  }

  /** Of each session the end stays. */
  #dropPassed(): void {
    const room = new Map<string, number>();
    const kept = this.#waiting.toReversed().flatMap((event) => {
      const left = room.get(event.sessionId) ?? MAX_DEBUG_CONSOLE_CHARS;
      room.set(event.sessionId, Math.max(0, left - event.text.length));
      return left > 0 ? [{ ...event, text: event.text.slice(-left) }] : [];
    });
    this.#waiting = kept.toReversed();
    this.#waitingChars = kept.reduce((sum, { text }) => sum + text.length, 0);
  }
}

function joinedOutput(before: Output | undefined, event: Output): Output | undefined {
  if (!before) return undefined;
  const isOfOne = before.sessionId === event.sessionId && before.category === event.category;
  return isOfOne ? { ...before, text: before.text + event.text } : undefined;
}
