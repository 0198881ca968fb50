import { LINES_PER_BLOCK } from './limits.ts';

/**
 * The lines of a channel that are kept. Each has a number that it never changes, counted from the channel's first line,
 * so that a reader finds its place again however many were dropped.
 */
export class OutputLines {
  /** Blocks of equal size, the last still growing: a single list of a million lines would take long to copy. */
  readonly #blocks: string[][] = [];
  /** The number of the first line in the first block, which may be dropped already. */
  #base = 0;
  #first = 0;
  #end = 0;
  #longest = 0;
  /** The numbers of error lines, ascending. */
  readonly #errors = new Set<number>();

  /** The number of the oldest line that is kept. */
  get first(): number {
    return this.#first;
  }

  /** The number that the next line will have. */
  get end(): number {
    return this.#end;
  }

  get length(): number {
    return this.#end - this.#first;
  }

  /** Characters of the longest line so far. */
  get longest(): number {
    return this.#longest;
  }

  /** The text of a line; empty for one that is not there. */
  textAt(number: number): string {
    if (number < this.#first) return '';
    const position = number - this.#base;
    return this.#blocks[Math.floor(position / LINES_PER_BLOCK)]?.[position % LINES_PER_BLOCK] ?? '';
  }

  isError(number: number): boolean {
    return this.#errors.has(number);
  }

  push(text: string, isError: boolean): void {
    if (isError) this.#errors.add(this.#end);
    if ((this.#end - this.#base) % LINES_PER_BLOCK === 0) this.#blocks.push([]);
    this.#blocks.at(-1)?.push(text);
    this.#end += 1;
    if (text.length > this.#longest) this.#longest = text.length;
  }

  /** Drops the oldest lines until no more than `count` are left; answers whether any went. */
  keepLast(count: number): boolean {
    if (this.length <= count) return false;
    this.#first = this.#end - count;
    while (this.#base + LINES_PER_BLOCK <= this.#first) {
      this.#blocks.shift();
      this.#base += LINES_PER_BLOCK;
    }
    for (const number of this.#errors) {
      if (number >= this.#first) break;
      this.#errors.delete(number);
    }
    return true;
  }
}
