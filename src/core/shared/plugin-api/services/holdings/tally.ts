/** Counts by key. A key that falls to zero is gone, so a tally grows only with what is held. */
export class Tally {
  readonly #counts = new Map<string, number>();
  #total = 0;

  get total(): number {
    return this.#total;
  }

  of(key: string): number {
    return this.#counts.get(key) ?? 0;
  }

  add(key: string, amount: number): void {
    const count = Math.max(0, this.of(key) + amount);
    this.#total += count - this.of(key);
    if (count === 0) this.#counts.delete(key);
    else this.#counts.set(key, count);
  }
}
