/*
 * Measures how far apart two words are and picks the nearest candidate within the limits of
 * TERMINAL_POLICY; closest() lowercases both words before editDistance() compares them.
 */
import { TERMINAL_POLICY } from '../policy.ts';

const { editDistanceCap, shortWordChars, shortWordEdits, longWordEdits } = TERMINAL_POLICY.diagnosis;

/** How many units are added, dropped, replaced or swapped with their neighbour; `cap` + 1 for more than `cap`. */
export function editDistance(one: string, other: string, cap = editDistanceCap): number {
  if (one === other) return 0;
  if (Math.abs(one.length - other.length) > cap) return cap + 1;
  let beforeLast: number[] = [];
  let last = Array.from({ length: other.length + 1 }, (_, column) => column);
  for (let row = 1; row <= one.length; row++) {
    const costs = [row];
    for (let column = 1; column <= other.length; column++) {
      const replaced = last[column - 1]! + (one[row - 1] === other[column - 1] ? 0 : 1);
      // For gti and git this holds at row 3, column 3: the cost is 0 for g against g, plus 1 for
      // the swap.
      const isSwap = row > 1 && column > 1 && one[row - 1] === other[column - 2] && one[row - 2] === other[column - 1];
      const swapped = isSwap ? beforeLast[column - 2]! + 1 : Infinity;
      costs.push(Math.min(last[column]! + 1, costs[column - 1]! + 1, replaced, swapped));
    }
    // Later rows cannot fall below the lowest cost of this one, so the rest need not be worked
    // out.
    if (Math.min(...costs) > cap) return cap + 1;
    [beforeLast, last] = [last, costs];
  }
  return Math.min(last[other.length]!, cap + 1);
}

/** What a mistyped word was probably meant to be; of equally near candidates the first. */
export function closest(word: string, candidates: Iterable<string>): string | undefined {
  let best: string | undefined;
  // With the strict comparison below, a candidate at exactly the cap is not taken.
  let bestDistance = editDistanceCap;
  for (const candidate of candidates) {
    // Just the identical spelling is skipped; Git for git has distance 0 and can be suggested.
    if (candidate === word) continue;
    const distance = editDistance(word.toLowerCase(), candidate.toLowerCase());
    if (distance < bestDistance) [best, bestDistance] = [candidate, distance];
  }
  return bestDistance <= (word.length <= shortWordChars ? shortWordEdits : longWordEdits) ? best : undefined;
}
