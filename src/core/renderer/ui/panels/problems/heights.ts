import { HEIGHT_TOLERANCE_PX } from './limits.ts';

/**
 * Where the rows of a long list begin. Measured heights are kept as differences from the expected ones in a binary
 * indexed tree, so that every question and every change takes logarithmic time.
 */
export class ProblemHeights {
  readonly count: number;
  readonly #offsets: readonly number[];
  readonly #measured = new Map<number, number>();
  readonly #tree: Float64Array;

  /** `offsets` gives where each row is expected to begin, and at last the end of the list. */
  constructor(offsets: readonly number[]) {
    this.#offsets = offsets;
    this.count = Math.max(0, offsets.length - 1);
    this.#tree = new Float64Array(offsets.length);
  }

  /** The top of a row; of `count` the height of the list. */
  offset(index: number): number {
    let offset = this.#offsets[index] ?? 0;
    for (let node = index; node > 0; node -= node & -node) offset += this.#tree[node] ?? 0;
    return offset;
  }

  /** Answers whether the row's height changed. */
  measure(index: number, height: number): boolean {
    if (!Number.isFinite(height) || height <= 0 || index < 0 || index >= this.count) return false;
    const expected = (this.#offsets[index + 1] ?? 0) - (this.#offsets[index] ?? 0);
    const difference = height - (this.#measured.get(index) ?? expected);
    if (Math.abs(difference) < HEIGHT_TOLERANCE_PX) return false;
    this.#measured.set(index, height);
    for (let node = index + 1; node <= this.count; node += node & -node) {
      this.#tree[node] = (this.#tree[node] ?? 0) + difference;
    }
    return true;
  }

  /** The row at a distance from the top of the list. */
  at(offset: number): number {
    let first = 0;
    let last = Math.max(0, this.count - 1);
    while (first < last) {
      const middle = (first + last) >> 1;
      if (this.offset(middle + 1) > offset) last = middle;
      else first = middle + 1;
    }
    return first;
  }
}
