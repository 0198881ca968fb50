import type { Range } from './common-items.ts';
import { isSameText } from './text-lines.ts';

const HASH_START = 0x11c9dc5;
const HASH_FACTOR = 0x01000193;

/**
 * Gives equal lines of several texts one number, counted from zero, so that comparing lines is comparing integers. Reads
 * the lines where they stand: a text for each of them would cost more than all the rest of a comparison.
 */
export class LineNumbers {
  /** The number of a line plus one, at a place that its hash gives. */
  readonly #slots: Int32Array;
  readonly #hashes: Int32Array;
  /** Where a line with each number stands. */
  readonly #starts: Int32Array;
  readonly #ends: Int32Array;
  readonly #texts: string[] = [];

  /** `lines` is how many lines there will be at most. */
  constructor(lines: number) {
    this.#slots = new Int32Array(2 ** Math.ceil(Math.log2(2 * lines)));
    this.#hashes = new Int32Array(lines);
    this.#starts = new Int32Array(lines);
    this.#ends = new Int32Array(lines);
  }

  /** How many different lines there are so far. */
  get count(): number {
    return this.#texts.length;
  }

  /** The numbers of some lines of a text, given by their start and end offsets. */
  of(text: string, offsets: Int32Array, { from, to }: Range): Int32Array {
    const numbers = new Int32Array(to - from);
    for (let line = from; line < to; line++) {
      numbers[line - from] = this.#numberOf(text, offsets[line * 2]!, offsets[line * 2 + 1]!);
    }
    return numbers;
  }

  #numberOf(text: string, start: number, end: number): number {
    let hash = HASH_START;
    for (let at = start; at < end; at++) hash = Math.imul(hash ^ text.charCodeAt(at), HASH_FACTOR);
    const last = this.#slots.length - 1;
    let slot = (hash ^ (hash >>> 15)) & last;
    for (let number = this.#slots[slot]! - 1; number >= 0; number = this.#slots[slot]! - 1) {
      if (this.#hashes[number] === hash && this.#isLine(number, text, start, end)) return number;
      slot = (slot + 1) & last;
    }
    const number = this.count;
    this.#slots[slot] = number + 1;
    this.#hashes[number] = hash;
    this.#starts[number] = start;
    this.#ends[number] = end;
    this.#texts.push(text);
    return number;
  }

  #isLine(number: number, text: string, start: number, end: number): boolean {
    return isSameText(this.#texts[number]!, this.#starts[number]!, this.#ends[number]!, text, start, end);
  }
}
