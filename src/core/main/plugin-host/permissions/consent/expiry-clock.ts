/*
 * Calls a handler when grants reach their `expiresAt`. The rows are read anew on `refresh`, which
 * must therefore follow a change of the rows; after firing, the clock refreshes itself.
 */
import type { PluginExpiringRow } from './contract.ts';
import { MAX_TIMER_MS } from './limits.ts';

/** One timer, for the grant that ends first. The handler must take a due grant away, or it is told again at once. */
export class PluginConsentExpiryClock {
  readonly #rows: () => readonly PluginExpiringRow[];
  readonly #onExpired: (row: PluginExpiringRow, now: number) => void;
  #timer: NodeJS.Timeout | undefined;
  #disposed = false;

  constructor(rows: () => readonly PluginExpiringRow[], onExpired: (row: PluginExpiringRow, now: number) => void) {
    this.#rows = rows;
    this.#onExpired = onExpired;
  }

  refresh(): void {
    clearTimeout(this.#timer);
    const earliest = this.#grants().reduce((least, { expiresAt }) => Math.min(least, expiresAt!), Infinity);
    if (earliest === Infinity || this.#disposed) return;
    // A grant further off than `MAX_TIMER_MS` wakes the timer early: `#fire` finds nothing due,
    // and `refresh` waits for the rest. An end already past waits 1 ms.
    const wait = Math.max(1, Math.min(MAX_TIMER_MS, earliest - Date.now()));
    this.#timer = setTimeout(() => this.#fire(), wait).unref();
  }

  dispose(): void {
    this.#disposed = true;
    clearTimeout(this.#timer);
  }

  #grants(): PluginExpiringRow[] {
    return this.#rows().filter(({ decision, expiresAt }) => decision === 'grant' && Number.isFinite(expiresAt));
  }

  #fire(): void {
    const now = Date.now();
    const due = this.#grants().filter(({ expiresAt }) => expiresAt! <= now);
    // Rows that agree in all three parts are told once, with the last of them.
    const distinct = new Map(due.map((row) => [[row.installationId, row.capability, row.scopeKey].join('\0'), row]));
    for (const row of distinct.values()) this.#onExpired(row, now);
    this.refresh();
  }
}
