import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';

export interface ViewRequestOptions {
  /** What an ask that gets no answer in time fails with. Without it, it answers null. */
  readonly timedOut?: () => Error;
  /** How the asks end with the host: with null, with this failure, or each at its deadline. */
  readonly atDisposal: 'null' | 'deadline' | (() => Error);
}

interface Ask<Answer> extends PromiseWithResolvers<Answer | null> {
  readonly cancelTimer: CancelTimer;
}

/** Questions to a worker. Whichever of answer and deadline comes first ends an ask; the other finds nothing. */
export class ViewRequestTable<Answer> {
  readonly #clock: Clock;
  readonly #options: ViewRequestOptions;
  readonly #asks = new Map<string, Ask<Answer>>();

  constructor(clock: Clock, options: ViewRequestOptions) {
    this.#clock = clock;
    this.#options = options;
  }

  get size(): number {
    return this.#asks.size;
  }

  has(requestId: string): boolean {
    return this.#asks.has(requestId);
  }

  /** `post` runs once the ask is in the table. The id is never used again while the host lives. */
  ask(requestId: string, deadlineMs: number, post: () => void): Promise<Answer | null> {
    const cancelTimer = this.#clock.after(deadlineMs, () => this.#end(requestId, this.#options.timedOut));
    const ask = { ...Promise.withResolvers<Answer | null>(), cancelTimer };
    this.#asks.set(requestId, ask);
    try {
      post();
    } catch (error) {
      this.fail(requestId, error);
    }
    return ask.promise;
  }

  /** False for an id that nobody waits for. */
  settle(requestId: string, answer: Answer | null): boolean {
    const ask = this.#take(requestId);
    ask?.resolve(answer);
    return ask !== undefined;
  }

  fail(requestId: string, error: unknown): boolean {
    const ask = this.#take(requestId);
    ask?.reject(error);
    return ask !== undefined;
  }

  dispose(): void {
    const { atDisposal } = this.#options;
    if (atDisposal === 'deadline') return;
    for (const requestId of this.#asks.keys()) this.#end(requestId, atDisposal === 'null' ? undefined : atDisposal);
  }

  #end(requestId: string, failure: (() => Error) | undefined): void {
    if (failure) this.fail(requestId, failure());
    else this.settle(requestId, null);
  }

  #take(requestId: string): Ask<Answer> | undefined {
    const ask = this.#asks.get(requestId);
    this.#asks.delete(requestId);
    ask?.cancelTimer();
    return ask;
  }
}
