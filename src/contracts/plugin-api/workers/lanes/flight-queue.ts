import { isWholeNumber } from '../argument-primitives/primitives.ts';

/** Settled entries stay in the list until there are this many, so that settling one shifts nothing. */
const COMPACT_AFTER = 1024;

export interface PluginLaneFlightEntry {
  /** Settling the entry owes one credit to the sender upstream of this lane end. */
  readonly upstreamCredit?: boolean;
}

/** The messages in flight in one direction of a lane, settled in the order sent as credit comes back. */
export class PluginLaneFlightQueue<Entry extends object & PluginLaneFlightEntry> {
  #flight: Entry[] = [];
  #head = 0;

  get size(): number {
    return this.#flight.length - this.#head;
  }

  push(entry: Entry): void {
    this.#flight.push(entry);
  }

  clear(): void {
    this.#flight = [];
    this.#head = 0;
  }

  /** Answers how many credits are now owed upstream; null, with nothing changed, for a count that isn't in flight. */
  settle(count: unknown, release: (entry: Entry) => void): number | null {
    if (!isWholeNumber(count, 1, this.size)) return null;
    let owed = 0;
    for (let settled = 0; settled < count; settled += 1) {
      const entry = this.#flight[this.#head];
      // A release may close the lane, which clears the queue.
      if (!entry) break;
      if (entry.upstreamCredit) owed += 1;
      this.#head += 1;
      release(entry);
    }
    if (this.#head > COMPACT_AFTER && this.#head * 2 > this.#flight.length) {
      this.#flight = this.#flight.slice(this.#head);
      this.#head = 0;
    }
    return owed;
  }
}
