import { DistantPartners } from './distant-partners.ts';

/** The largest table of all line pairs: 16 MB, about 30 ms. Longer texts are divided where they surely agree. */
export const MAX_MATRIX_CELLS = 4_000_000;

/** Stands for a line without an equal one on the other side. */
export const NO_PARTNER = -1;

/**
 * Pairs the equal lines of two texts, in order on both sides, and answers for each left line the index of its right one
 * or `NO_PARTNER`. Lines come as numbers below `count`, equal ones with the same.
 */
export function commonLines(left: Int32Array, right: Int32Array, count: number): Int32Array {
  const partners = new Int32Array(left.length).fill(NO_PARTNER);
  const shorter = Math.min(left.length, right.length);
  let prefix = 0;
  while (prefix < shorter && left[prefix] === right[prefix]) partners[prefix] = prefix++;
  const shift = right.length - left.length;
  let leftEnd = left.length;
  while (leftEnd > prefix && leftEnd + shift > prefix && left[leftEnd - 1] === right[leftEnd + shift - 1]) {
    leftEnd--;
    partners[leftEnd] = leftEnd + shift;
  }
  const leftMiddle = left.subarray(prefix, leftEnd);
  const rightMiddle = right.subarray(prefix, leftEnd + shift);
  if ((leftMiddle.length + 1) * (rightMiddle.length + 1) > MAX_MATRIX_CELLS) {
    new DistantPartners(left, right, partners, count).pairRange(prefix, leftEnd, prefix, leftEnd + shift);
  } else {
    for (const [i, j] of lcsPairs(leftMiddle, rightMiddle)) partners[prefix + i] = prefix + j;
  }
  return partners;
}

/**
 * The index pairs of a longest common subsequence. Equal items are paired at once; where dropping
 * either side keeps the length, the left item drops out first, so removals come before additions.
 */
function lcsPairs(left: Int32Array, right: Int32Array): Array<[number, number]> {
  const width = right.length + 1;
  const lengths = new Uint32Array((left.length + 1) * width);
  for (let i = left.length - 1; i >= 0; i--) {
    const item = left[i];
    for (let j = right.length - 1, cell = i * width + j; j >= 0; j--, cell--) {
      lengths[cell] =
        item === right[j] ? lengths[cell + width + 1]! + 1 : Math.max(lengths[cell + width]!, lengths[cell + 1]!);
    }
  }
  const pairs: Array<[number, number]> = [];
  let i = 0;
  let j = 0;
  while (i < left.length && j < right.length) {
    const cell = i * width + j;
    if (left[i] === right[j]) pairs.push([i++, j++]);
    else if (lengths[cell + width]! >= lengths[cell + 1]!) i++;
    else j++;
  }
  return pairs;
}
