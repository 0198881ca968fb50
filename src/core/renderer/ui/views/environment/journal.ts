import { GuardedListeners } from '#core/shared/lifecycle/guarded-listeners.ts';
import { DEFAULT_LIMIT } from './limits.ts';

/** Why something does not work as it should right now. */
export interface EnvironmentReason {
  /** A report with the id of one that is there already repeats it. */
  readonly id: string;
  readonly severity: 'degraded' | 'failed';
  readonly title: string;
  readonly detail: string;
  /** What mends it. */
  readonly action?: { readonly label: string; readonly run: () => void } | undefined;
}

export interface JournalEntry extends EnvironmentReason {
  /** When it was last reported. */
  readonly at: number;
  readonly count: number;
}

/** The reasons why the window's surroundings are degraded or failing, each once however often it is reported. */
export class EnvironmentJournal {
  readonly #limit: number;
  readonly #now: () => number;
  /** In the order of their latest report. */
  readonly #entries = new Map<string, JournalEntry>();
  readonly #listeners = new GuardedListeners<readonly JournalEntry[]>('[environment] journal listener failed:');
  #unseen = 0;

  constructor({ limit = DEFAULT_LIMIT, now = Date.now }: { limit?: number; now?: () => number } = {}) {
    this.#limit = Math.max(1, limit);
    this.#now = now;
  }

  /** The latest report first. */
  get all(): readonly JournalEntry[] {
    return [...this.#entries.values()].toSorted((one, other) => other.at - one.at);
  }

  /** Reasons that came since the journal was last looked at. */
  get unseenCount(): number {
    return this.#unseen;
  }

  report(reason: EnvironmentReason): void {
    const at = this.#now();
    const known = this.#entries.get(reason.id);
    this.#entries.delete(reason.id);
    this.#entries.set(reason.id, { ...known, ...reason, at, count: (known?.count ?? 0) + 1 });
    if (!known) this.#unseen += 1;
    const [oldest] = this.#entries.keys();
    if (this.#entries.size > this.#limit && oldest !== undefined) this.#entries.delete(oldest);
    this.#publish();
  }

  /** The reason no longer holds. */
  resolve(id: string): void {
    if (!this.#entries.delete(id)) return;
    this.#unseen = Math.min(this.#unseen, this.#entries.size);
    this.#publish();
  }

  markSeen(): void {
    if (this.#unseen === 0) return;
    this.#unseen = 0;
    this.#publish();
  }

  clear(): void {
    if (this.#entries.size === 0 && this.#unseen === 0) return;
    this.#entries.clear();
    this.#unseen = 0;
    this.#publish();
  }

  /** Answers the function that ends the subscription. */
  onChange(listener: (entries: readonly JournalEntry[]) => void): () => void {
    return this.#listeners.add(listener);
  }

  #publish(): void {
    this.#listeners.call(this.all);
  }
}
