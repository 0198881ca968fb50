/*
 * Matches answers to questions by a generated request id. `ask` stores the resolver before it
 * calls `send`, so even an answer that comes during the send is found. Settling cancels the timer
 * and removes the entry, whether by an answer, the timeout or `settleAll`.
 */
import type { Clock } from '#core/shared/lifecycle/clock.ts';

/** Questions to a plugin that the window can do without: one that is not answered in time gets null. */
export class PendingAnswers<Answer> {
  readonly #prefix: string;
  readonly #clock: Clock;
  readonly #pending = new Map<string, (answer: Answer | null) => void>();
  #sequence = 0;

  constructor(prefix: string, clock: Clock) {
    this.#prefix = prefix;
    this.#clock = clock;
  }

  get size(): number {
    return this.#pending.size;
  }

  async ask(timeoutMs: number, send: (requestId: string) => void): Promise<Answer | null> {
    const requestId = `${this.#prefix}${++this.#sequence}`;
    const { promise, resolve } = Promise.withResolvers<Answer | null>();
    const cancelTimer = this.#clock.after(timeoutMs, () => this.settle(requestId, null));
    this.#pending.set(requestId, (answer) => {
      cancelTimer();
      resolve(answer);
    });
    try {
      send(requestId);
    } catch (error) {
      // Leaves no timer or entry behind. The caller gets the error, not the null.
      this.settle(requestId, null);
      throw error;
    }
    return promise;
  }

  /** A late answer finds nothing. */
  settle(requestId: string, answer: Answer | null): void {
    this.#pending.get(requestId)?.(answer);
    this.#pending.delete(requestId);
  }

  settleAll(): void {
    // Settling deletes the key being walked, which a Map's iteration allows.
    for (const requestId of this.#pending.keys()) this.settle(requestId, null);
  }
}
