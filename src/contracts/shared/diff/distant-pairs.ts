import { fewestLeftOut, type FoundPairs } from './fewest-left-out.ts';
import { longestRise } from './longest-rise.ts';

/** The indexes of one item that both lists have. */
export type IndexPair = readonly [left: number, right: number];

/** Cells that all searches of one comparison may take together: a tenth of a second. */
const MAX_SEARCHED_CELLS = 32_000_000;

/**
 * Pairs equal items of two lists, in order on both sides, where a table of all their pairs would grow too large. Leaves
 * out as few as possible; in lists that differ a lot, items that stand once in either hold them together.
 */
export function distantPairs(left: Int32Array, right: Int32Array): readonly IndexPair[] {
  const pairing = new Pairing(left, right);
  pairing.pairRange(0, left.length, 0, right.length);
  return pairing.pairs;
}

class Pairing {
  readonly pairs: IndexPair[] = [];
  readonly #left: Int32Array;
  readonly #right: Int32Array;
  #searchedCells = 0;

  constructor(left: Int32Array, right: Int32Array) {
    this.#left = left;
    this.#right = right;
  }

  pairRange(leftFrom: number, leftTo: number, rightFrom: number, rightTo: number): void {
    while (leftFrom < leftTo && rightFrom < rightTo && this.#left[leftFrom] === this.#right[rightFrom]) {
      this.pairs.push([leftFrom++, rightFrom++]);
    }
    let suffix = 0;
    while (leftFrom < leftTo && rightFrom < rightTo && this.#left[leftTo - 1] === this.#right[rightTo - 1]) {
      leftTo--;
      rightTo--;
      suffix++;
    }
    const isSearched = leftFrom < leftTo && rightFrom < rightTo && this.#searchedCells < MAX_SEARCHED_CELLS;
    if (isSearched) this.#pairMiddle(leftFrom, leftTo, rightFrom, rightTo);
    for (let index = 0; index < suffix; index++) this.pairs.push([leftTo + index, rightTo + index]);
  }

  #pairMiddle(leftFrom: number, leftTo: number, rightFrom: number, rightTo: number): void {
    const found = this.#search(this.#left.subarray(leftFrom, leftTo), this.#right.subarray(rightFrom, rightTo));
    if (found.isWhole) {
      for (const [left, right] of found.pairs) this.pairs.push([leftFrom + left, rightFrom + right]);
      return;
    }
    const leftPlaces = placesOf(this.#left, leftFrom, leftTo);
    const rightPlaces = placesOf(this.#right, rightFrom, rightTo);
    const anchors = longestRise(uniquePairs(leftPlaces, rightPlaces));
    if (anchors.length === 0) {
      // What the other side lacks is left out in any case.
      this.#pairRepeated(
        indexesWithin(this.#left, leftFrom, leftTo, rightPlaces),
        indexesWithin(this.#right, rightFrom, rightTo, leftPlaces),
      );
      return;
    }
    for (const [left, right] of anchors) {
      this.pairRange(leftFrom, left, rightFrom, right);
      this.pairs.push([left, right]);
      leftFrom = left + 1;
      rightFrom = right + 1;
    }
    this.pairRange(leftFrom, leftTo, rightFrom, rightTo);
  }

  /** Searches part by part, each from where the one before gave up. */
  #pairRepeated(leftIndexes: Int32Array, rightIndexes: Int32Array): void {
    const left = leftIndexes.map((index) => this.#left[index]!);
    const right = rightIndexes.map((index) => this.#right[index]!);
    let leftAt = 0;
    let rightAt = 0;
    while (leftAt < left.length && rightAt < right.length && this.#searchedCells < MAX_SEARCHED_CELLS) {
      const found = this.#search(left.subarray(leftAt), right.subarray(rightAt));
      for (const [first, second] of found.pairs) {
        this.pairs.push([leftIndexes[leftAt + first]!, rightIndexes[rightAt + second]!]);
      }
      leftAt += found.end[0];
      rightAt += found.end[1];
    }
  }

  #search(left: Int32Array, right: Int32Array): FoundPairs {
    const found = fewestLeftOut(left, right);
    this.#searchedCells += found.cells;
    return found;
  }
}

/** Where each item stands; null for one that stands there more than once. */
type Places = ReadonlyMap<number, number | null>;

function placesOf(items: Int32Array, from: number, to: number): Places {
  const places = new Map<number, number | null>();
  for (let index = from; index < to; index++) {
    const item = items[index]!;
    places.set(item, places.has(item) ? null : index);
  }
  return places;
}

function uniquePairs(left: Places, right: Places): IndexPair[] {
  const pairs: IndexPair[] = [];
  for (const [item, leftIndex] of left) {
    const rightIndex = leftIndex === null ? null : right.get(item);
    if (leftIndex !== null && typeof rightIndex === 'number') pairs.push([leftIndex, rightIndex]);
  }
  return pairs;
}

function indexesWithin(items: Int32Array, from: number, to: number, others: Places): Int32Array {
  const indexes: number[] = [];
  for (let index = from; index < to; index++) if (others.has(items[index]!)) indexes.push(index);
  return Int32Array.from(indexes);
}
