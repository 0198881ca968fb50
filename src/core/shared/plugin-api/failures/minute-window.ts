/**
 * Keeps admission times in order, with an index past the expired ones; `admit` and `isFull` both
 * rely on `count` to move it, so no timer is needed.
 */
const MINUTE_MS = 60_000;

/** Admits at most `limit` occurrences within any minute. A refused one is not counted. */
export class MinuteWindow {
  readonly limit: number;
  #times: number[] = [];
  #head = 0;

  constructor(limit: number) {
    this.limit = limit;
  }

  admit(now = Date.now()): boolean {
    if (this.isFull(now)) return false;
    this.#times.push(now);
    return true;
  }

  isFull(now = Date.now()): boolean {
    return this.count(now) >= this.limit;
  }

  count(now = Date.now()): number {
    // At the end of the list, Infinity makes the difference negative and stops the loop.
    while (now - (this.#times[this.#head] ?? Infinity) >= MINUTE_MS) this.#head += 1;
    // Copies only once half the list has expired, which keeps the cost per admission small.
    if (this.#head > 0 && this.#head * 2 >= this.#times.length) {
      this.#times = this.#times.slice(this.#head);
      this.#head = 0;
    }
    return this.#times.length - this.#head;
  }

  reset(): void {
    this.#times = [];
    this.#head = 0;
  }
}
