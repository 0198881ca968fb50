import { MIN_COMPACTION } from './limits.ts';

export interface OutputLine {
  readonly text: string;
  readonly isError: boolean;
}

/**
 * The lines of a channel that are kept. Each has a number that it never changes, counted from the channel's first line,
 * so that a reader finds its place again however many were dropped.
 */
export class OutputLines {
  #lines: OutputLine[] = [];
  /** Dropped lines at the front of the list. */
  #dropped = 0;
  #first = 0;
  #longest = 0;

  /** The number of the oldest line that is kept. */
  get first(): number {
    return this.#first;
  }

  /** The number that the next line will have. */
  get end(): number {
    return this.#first + this.length;
  }

  get length(): number {
    return this.#lines.length - this.#dropped;
  }

  /** Characters of the longest line so far. */
  get longest(): number {
    return this.#longest;
  }

  at(number: number): OutputLine | undefined {
    return number < this.#first ? undefined : this.#lines[number - this.#first + this.#dropped];
  }

  push(line: OutputLine): void {
    this.#lines.push(line);
    if (line.text.length > this.#longest) this.#longest = line.text.length;
  }

  /** Drops the oldest lines until no more than `count` are left; answers whether any went. */
  keepLast(count: number): boolean {
    const surplus = this.length - count;
    if (surplus <= 0) return false;
    this.#first += surplus;
    this.#dropped += surplus;
    if (this.#dropped >= MIN_COMPACTION && this.#dropped * 2 >= this.#lines.length) {
      this.#lines = this.#lines.slice(this.#dropped);
      this.#dropped = 0;
    }
    return true;
  }
}
