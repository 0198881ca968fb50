/*
 * Forwards reads to the store held at that moment, which is NO_PROBLEMS until connect swaps in the
 * real one. Listeners register here and not with that store, so a view may subscribe before there
 * is one and keep its subscription across the swap.
 */
import { NO_PROBLEMS, type ProblemCounts, type ProblemStore } from './contract.ts';

/** Stands for the window's store of problems, which comes after the views that show it: empty until then. */
export class ProblemSlot implements ProblemStore {
  #store = NO_PROBLEMS;
  readonly #listeners = new Set<() => void>();
  readonly #scopeListeners = new Set<() => void>();

  get scopeVersion(): number {
    return this.#store.scopeVersion;
  }

  get version(): number {
    return this.#store.version;
  }

  /** The store lives as long as the window. */
  connect(store: ProblemStore): void {
    if (this.#store !== NO_PROBLEMS) throw new Error('the window has a store of problems already');
    this.#store = store;
    store.onChange(() => tell(this.#listeners));
    store.onScopeChange(() => tell(this.#scopeListeners));
    // Told after the swap, so that listeners read the new store. Scope comes first: a view drops
    // its old rows before it hears of a change.
    tell(this.#scopeListeners);
    tell(this.#listeners);
  }

  counts(): ProblemCounts {
    return this.#store.counts();
  }

  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  onScopeChange(listener: () => void): () => void {
    this.#scopeListeners.add(listener);
    return () => void this.#scopeListeners.delete(listener);
  }

  snapshotSteps(): ReturnType<ProblemStore['snapshotSteps']> {
    return this.#store.snapshotSteps();
  }
}

function tell(listeners: ReadonlySet<() => void>): void {
  for (const listener of listeners) listener();
}
