import { fewestLeftOut, type LeftOutSearch } from './fewest-left-out.ts';
import { longestRise } from './longest-rise.ts';

/** Cells that all searches of one comparison may take together: a tenth of a second. */
const MAX_SEARCHED_CELLS = 32_000_000;

const ABSENT = -1;
const REPEATED = -2;

/**
 * Pairs equal items of two lists, in order on both sides, where a table of all their pairs would grow too large. Leaves
 * out as few as possible; in lists that differ a lot, items that stand once in either hold them together.
 */
export class DistantPartners {
  /** For each left item the index of its right one; -1 for none. */
  readonly partners: Int32Array;
  readonly #left: Int32Array;
  readonly #right: Int32Array;
  /** Where each item stands in the range at hand: its index, `ABSENT` or `REPEATED`. */
  readonly #leftPlaces: Int32Array;
  readonly #rightPlaces: Int32Array;
  #searchedCells = 0;

  /** Items are numbers below `count`. */
  constructor(left: Int32Array, right: Int32Array, count: number) {
    this.#left = left;
    this.#right = right;
    this.partners = new Int32Array(left.length).fill(ABSENT);
    this.#leftPlaces = new Int32Array(count).fill(ABSENT);
    this.#rightPlaces = new Int32Array(count).fill(ABSENT);
    this.#pairRange(0, left.length, 0, right.length);
  }

  #pairRange(leftFrom: number, leftTo: number, rightFrom: number, rightTo: number): void {
    while (leftFrom < leftTo && rightFrom < rightTo && this.#left[leftFrom] === this.#right[rightFrom]) {
      this.partners[leftFrom++] = rightFrom++;
    }
    while (leftFrom < leftTo && rightFrom < rightTo && this.#left[leftTo - 1] === this.#right[rightTo - 1]) {
      this.partners[--leftTo] = --rightTo;
    }
    if (leftFrom === leftTo || rightFrom === rightTo || this.#searchedCells >= MAX_SEARCHED_CELLS) return;
    const left = this.#left.subarray(leftFrom, leftTo);
    const right = this.#right.subarray(rightFrom, rightTo);
    const found = this.#search(left, right);
    if (found.isWhole) found.pairs((i, j) => (this.partners[leftFrom + i] = rightFrom + j));
    else this.#divide(leftFrom, leftTo, rightFrom, rightTo);
  }

  #divide(leftFrom: number, leftTo: number, rightFrom: number, rightTo: number): void {
    notePlaces(this.#leftPlaces, this.#left, leftFrom, leftTo);
    notePlaces(this.#rightPlaces, this.#right, rightFrom, rightTo);
    const anchors = this.#anchors(leftFrom, leftTo);
    // What the other side lacks is left out in any case.
    const shared = anchors.length === 0 && {
      left: indexesWithin(this.#rightPlaces, this.#left, leftFrom, leftTo),
      right: indexesWithin(this.#leftPlaces, this.#right, rightFrom, rightTo),
    };
    forgetPlaces(this.#leftPlaces, this.#left, leftFrom, leftTo);
    forgetPlaces(this.#rightPlaces, this.#right, rightFrom, rightTo);
    if (shared) {
      this.#pairRepeated(shared.left, shared.right);
      return;
    }
    for (const left of anchors) {
      const right = this.partners[left]!;
      this.#pairRange(leftFrom, left, rightFrom, right);
      leftFrom = left + 1;
      rightFrom = right + 1;
    }
    this.#pairRange(leftFrom, leftTo, rightFrom, rightTo);
  }

  /** Pairs most of the items that stand once on either side, and answers their left indexes. */
  #anchors(leftFrom: number, leftTo: number): Int32Array {
    const candidates = new Int32Array(leftTo - leftFrom);
    const partners = new Int32Array(leftTo - leftFrom);
    let count = 0;
    for (let index = leftFrom; index < leftTo; index++) {
      const item = this.#left[index]!;
      const partner = this.#rightPlaces[item]!;
      if (this.#leftPlaces[item] !== index || partner < 0) continue;
      candidates[count] = index;
      partners[count++] = partner;
    }
    const anchors = longestRise(partners.subarray(0, count));
    for (let rank = 0; rank < anchors.length; rank++) {
      const place = anchors[rank]!;
      const index = candidates[place]!;
      this.partners[index] = partners[place]!;
      anchors[rank] = index;
    }
    return anchors;
  }

  /** Searches part by part, each from where the one before gave up. */
  #pairRepeated(leftIndexes: Int32Array, rightIndexes: Int32Array): void {
    const left = leftIndexes.map((index) => this.#left[index]!);
    const right = rightIndexes.map((index) => this.#right[index]!);
    let leftAt = 0;
    let rightAt = 0;
    while (leftAt < left.length && rightAt < right.length && this.#searchedCells < MAX_SEARCHED_CELLS) {
      const found = this.#search(left.subarray(leftAt), right.subarray(rightAt));
      found.pairs((i, j) => (this.partners[leftIndexes[leftAt + i]!] = rightIndexes[rightAt + j]!));
      leftAt += found.leftEnd;
      rightAt += found.rightEnd;
    }
  }

  #search(left: Int32Array, right: Int32Array): LeftOutSearch {
    const found = fewestLeftOut(left.length, right.length, (i, j) => left[i] === right[j]);
    this.#searchedCells += found.cells;
    return found;
  }
}

function notePlaces(places: Int32Array, items: Int32Array, from: number, to: number): void {
  for (let index = from; index < to; index++) {
    const item = items[index]!;
    places[item] = places[item] === ABSENT ? index : REPEATED;
  }
}

function forgetPlaces(places: Int32Array, items: Int32Array, from: number, to: number): void {
  for (let index = from; index < to; index++) places[items[index]!] = ABSENT;
}

/** The indexes of those items that stand somewhere in the other list's range. */
function indexesWithin(places: Int32Array, items: Int32Array, from: number, to: number): Int32Array {
  const indexes: number[] = [];
  for (let index = from; index < to; index++) if (places[items[index]!] !== ABSENT) indexes.push(index);
  return Int32Array.from(indexes);
}
