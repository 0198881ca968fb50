type Listener = (...values: unknown[]) => void;

/** Listeners by event, called in the order added. One that fails is logged and does not hold up the others. */
export class Emitter<Events extends { [K in keyof Events]: unknown[] }> {
  readonly #listeners = new Map<keyof Events, Set<Listener>>();

  on<K extends keyof Events>(event: K, listener: (...values: Events[K]) => void): () => void {
    // A function of its own, so that one listener can be added twice and taken back singly.
    const own: Listener = (...values) => listener(...(values as Events[K]));
    const listeners = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, listeners.add(own));
    return () => listeners.delete(own);
  }

  has(event: keyof Events): boolean {
    return (this.#listeners.get(event)?.size ?? 0) > 0;
  }

  emit<K extends keyof Events>(event: K, ...values: Events[K]): void {
    for (const listener of Array.from(this.#listeners.get(event) ?? [])) {
      try {
        listener(...values);
      } catch (error) {
        console.error(`[shell] a listener of «${String(event)}» failed:`, error);
      }
    }
  }
}
