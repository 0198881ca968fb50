/** Listeners that can't harm one another or whoever calls them. */
export class GuardedListeners<Value> {
  readonly #listeners = new Set<(value: Value) => void>();
  readonly #failure: string;

  /** `failure` begins the log line about a listener that throws. */
  constructor(failure: string) {
    this.#failure = failure;
  }

  /** Answers the function that ends the subscription. */
  add(listener: (value: Value) => void): () => void {
    const subscription = (value: Value): void => listener(value);
    this.#listeners.add(subscription);
    return () => void this.#listeners.delete(subscription);
  }

  call(value: Value): void {
    for (const listener of this.#listeners) {
      try {
        listener(value);
      } catch (error) {
        console.error(this.#failure, error);
      }
    }
  }

  clear(): void {
    this.#listeners.clear();
  }
}
