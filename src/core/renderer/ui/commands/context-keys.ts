import { CONTEXT_KEY_RE } from '#contracts/shared/when-clause.ts';

/** The window declares a handful; more means that something declares keys without end. */
export const MAX_CONTEXT_KEYS = 256;

export interface ContextKeyChange {
  readonly key: string;
  readonly value: boolean;
  /** The registry's generation after this change. */
  readonly generation: number;
}

/**
 * Declared yes-or-no facts about the window, over which when-clauses decide. The generation grows with every change:
 * whoever lists commands notes it, and a pick made after it moved on is refused.
 */
export class ContextKeyRegistry {
  readonly #values = new Map<string, boolean>();
  readonly #listeners = new Set<(change: ContextKeyChange) => void>();
  #generation = 0;
  #closed = false;

  get generation(): number {
    return this.#generation;
  }

  get disposed(): boolean {
    return this.#closed;
  }

  /** Adds a key that holds false. False when the name is taken or malformed, or nothing more can be declared. */
  declare(name: string): boolean {
    if (this.#closed || this.#values.has(name) || this.#values.size === MAX_CONTEXT_KEYS) return false;
    if (!CONTEXT_KEY_RE.test(name)) return false;
    this.#values.set(name, false);
    return true;
  }

  /** False for a key that was never declared. Listeners hear of a changed value before this returns. */
  set(name: string, value: boolean): boolean {
    if (!this.#values.has(name)) return false;
    if (this.#values.get(name) === value) return true;
    this.#values.set(name, value);
    this.#generation += 1;
    const change: ContextKeyChange = { key: name, value, generation: this.#generation };
    for (const listener of this.#listeners) listener(change);
    return true;
  }

  get(name: string): boolean {
    return this.#values.get(name) === true;
  }

  /** Answers the function that ends the subscription. */
  onChange(listener: (change: ContextKeyChange) => void): () => void {
    const subscription = (change: ContextKeyChange): void => listener(change);
    this.#listeners.add(subscription);
    return () => void this.#listeners.delete(subscription);
  }

  dispose(): void {
    this.#closed = true;
    this.#listeners.clear();
    this.#values.clear();
  }
}
