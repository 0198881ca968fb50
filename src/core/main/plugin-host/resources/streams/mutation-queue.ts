/** Runs one operation at a time, in the order of arrival. */
export class PluginTextStreamMutationQueue {
  readonly #waiting = new Set<() => Promise<void>>();
  #isRunning = false;

  /** The signal takes a waiting operation out of the queue. One that has started is on its own. */
  async run<Value>(operation: () => Value | Promise<Value>, signal?: AbortSignal): Promise<Value> {
    signal?.throwIfAborted();
    const { promise, resolve, reject } = Promise.withResolvers<Value>();
    const leave = (): void => {
      this.#waiting.delete(start);
      reject(signal?.reason);
    };
    const start = (): Promise<void> => {
      signal?.removeEventListener('abort', leave);
      return Promise.try(operation).then(resolve, reject);
    };
    signal?.addEventListener('abort', leave, { once: true });
    this.#waiting.add(start);
    if (!this.#isRunning) void this.#drain();
    return promise;
  }

  async #drain(): Promise<void> {
    this.#isRunning = true;
    await Promise.resolve();
    for (const start of this.#waiting) {
      this.#waiting.delete(start);
      await start();
    }
    this.#isRunning = false;
  }
}
