/** Followers of a controller. One that fails keeps none of the others from hearing. */
export class ChangeListeners {
  readonly #listeners = new Set<() => void>();

  /** Answers what removes the listener. */
  add(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  emit(): void {
    for (const listener of Array.from(this.#listeners)) {
      try {
        listener();
      } catch (error) {
        console.error('[insights] a listener failed:', error);
      }
    }
  }

  clear(): void {
    this.#listeners.clear();
  }
}
