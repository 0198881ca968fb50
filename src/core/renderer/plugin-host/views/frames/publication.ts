interface Checkpoint extends PromiseWithResolvers<void> {
  readonly through: number;
}

/** A completion that has failed already, and that nobody has to wait for. */
export function refusedCompletion(error: unknown): Promise<void> {
  const completion = Promise.reject(error as Error);
  completion.catch(() => undefined);
  return completion;
}

/** Counts a view's operations in and out, and tells those who wait when theirs are applied. */
export class PluginViewFramePublication {
  #submitted = 0;
  #applied = 0;
  /** The open ones, in order. */
  readonly #checkpoints = new Set<Checkpoint>();
  #last: Checkpoint | undefined;
  #closed = false;

  get pending(): number {
    return this.#submitted - this.#applied;
  }

  accept(count: number): void {
    if (this.#closed || !Number.isSafeInteger(count) || count < 1 || !Number.isSafeInteger(this.#submitted + count)) {
      throw new Error('plugin_view_publication_exhausted');
    }
    this.#submitted += count;
  }

  whenApplied(): Promise<void> {
    if (this.#closed || this.pending === 0) return Promise.resolve();
    if (this.#last?.through !== this.#submitted) {
      this.#last = { ...Promise.withResolvers<void>(), through: this.#submitted };
      this.#last.promise.catch(() => undefined);
      this.#checkpoints.add(this.#last);
    }
    return this.#last.promise;
  }

  commit(count: number): void {
    if (this.#closed) return;
    if (!Number.isSafeInteger(count) || count < 0 || count > this.pending) {
      throw new Error('plugin_view_publication_frontier_changed');
    }
    this.#applied += count;
    for (const checkpoint of this.#checkpoints) {
      if (checkpoint.through > this.#applied) return;
      this.#checkpoints.delete(checkpoint);
      checkpoint.resolve();
    }
  }

  /** The view has gone. Those who wait go on, and find that out themselves. */
  drop(): void {
    this.#close(({ resolve }) => resolve());
  }

  fail(error: unknown): void {
    this.#close(({ reject }) => reject(error));
  }

  #close(settle: (checkpoint: Checkpoint) => void): void {
    this.#closed = true;
    for (const checkpoint of this.#checkpoints) settle(checkpoint);
    this.#checkpoints.clear();
  }
}
