import type { IndexPair } from './distant-pairs.ts';

/** The most pairs that rise on both sides, out of pairs that rise on the left. */
export function longestRise(pairs: readonly IndexPair[]): readonly IndexPair[] {
  /** For each length of a rise the pair with the smallest right index that ends one, by its place in `pairs`. */
  const ends: number[] = [];
  const before = new Int32Array(pairs.length);
  for (const [place, [, right]] of pairs.entries()) {
    let low = 0;
    let high = ends.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (pairs[ends[middle]!]![1] < right) low = middle + 1;
      else high = middle;
    }
    before[place] = ends[low - 1] ?? -1;
    ends[low] = place;
  }
  const rise: IndexPair[] = [];
  for (let place = ends.at(-1) ?? -1; place >= 0; place = before[place]!) rise.push(pairs[place]!);
  return rise.toReversed();
}
