import { DistantPartners } from './distant-partners.ts';
import { fewestLeftOut } from './fewest-left-out.ts';

/** The largest table of all pairs: 16 MB, about 30 ms. Longer lists are divided where they surely agree. */
const MAX_MATRIX_CELLS = 4_000_000;

/** Stands for an item without an equal one on the other side. */
export const NO_PARTNER = -1;

/** Two lists of which equal items are sought. */
export interface ComparedLists {
  readonly leftLength: number;
  readonly rightLength: number;
  isEqual(left: number, right: number): boolean;
  /** The items of two ranges as numbers below `count`, equal ones with the same. Costs more than some comparisons. */
  numbered(left: Range, right: Range): NumberedItems;
}

export interface Range {
  readonly from: number;
  readonly to: number;
}

export interface NumberedItems {
  readonly left: Int32Array;
  readonly right: Int32Array;
  readonly count: number;
}

/**
 * Pairs the equal items of two lists, in order on both sides, and answers for each left item the index of its right one
 * or `NO_PARTNER`.
 */
export function commonItems(lists: ComparedLists): Int32Array {
  const { leftLength, rightLength } = lists;
  const partners = new Int32Array(leftLength).fill(NO_PARTNER);
  let from = 0;
  while (from < leftLength && from < rightLength && lists.isEqual(from, from)) partners[from] = from++;
  let leftTo = leftLength;
  let rightTo = rightLength;
  while (leftTo > from && rightTo > from && lists.isEqual(leftTo - 1, rightTo - 1)) partners[--leftTo] = --rightTo;
  if (leftTo === from || rightTo === from) return partners;

  const isSmall = (leftTo - from + 1) * (rightTo - from + 1) <= MAX_MATRIX_CELLS;
  if (!isSmall) {
    // Most long texts differ in few places, which are found without a look at every line but its neighbour.
    const found = fewestLeftOut(leftTo - from, rightTo - from, (i, j) => lists.isEqual(from + i, from + j));
    if (found.isWhole) {
      found.pairs((i, j) => (partners[from + i] = from + j));
      return partners;
    }
  }
  const { left, right, count } = lists.numbered({ from, to: leftTo }, { from, to: rightTo });
  const middle = isSmall ? longestCommon(left, right) : new DistantPartners(left, right, count).partners;
  for (let i = 0; i < middle.length; i++) if (middle[i] !== NO_PARTNER) partners[from + i] = from + middle[i]!;
  return partners;
}

/**
 * The partners in a longest common subsequence. Equal items are paired at once; where dropping either side keeps the
 * length, the left item drops out first, so removals come before additions.
 */
function longestCommon(left: Int32Array, right: Int32Array): Int32Array {
  const width = right.length + 1;
  const lengths = new Uint32Array((left.length + 1) * width);
  for (let i = left.length - 1; i >= 0; i--) {
    const item = left[i];
    for (let j = right.length - 1, cell = i * width + j; j >= 0; j--, cell--) {
      lengths[cell] =
        item === right[j] ? lengths[cell + width + 1]! + 1 : Math.max(lengths[cell + width]!, lengths[cell + 1]!);
    }
  }
  const partners = new Int32Array(left.length).fill(NO_PARTNER);
  let i = 0;
  let j = 0;
  while (i < left.length && j < right.length) {
    const cell = i * width + j;
    if (left[i] === right[j]) partners[i++] = j++;
    else if (lengths[cell + width]! >= lengths[cell + 1]!) i++;
    else j++;
  }
  return partners;
}
