/** Items that a step sorts or places: far less work than a millisecond's, far more than a look at the clock. */
export const SORT_STEP_ITEMS = 32;

/**
 * Sorts a list in steps small enough for any scheduler. The finished generator answers a new list; equal items keep
 * their order. `compare` answers a number above 0 when the first item belongs after the second.
 */
export function* stableSortSteps<T>(
  items: readonly T[],
  compare: (left: T, right: T) => number,
): Generator<void, T[], void> {
  const { length } = items;
  let sorted: T[] = [];
  for (let start = 0; start < length; start += SORT_STEP_ITEMS) {
    sorted.push(...items.slice(start, start + SORT_STEP_ITEMS).sort(compare));
    yield;
  }
  let target = Array.from<T>({ length });
  for (let width = SORT_STEP_ITEMS; width < length; width *= 2) {
    for (let start = 0; start < length; start += 2 * width) {
      const middle = Math.min(start + width, length);
      const end = Math.min(start + 2 * width, length);
      let left = start;
      let right = middle;
      for (let place = start; place < end; place += 1) {
        const takeLeft = left < middle && (right >= end || !(compare(sorted[left]!, sorted[right]!) > 0));
        target[place] = sorted[takeLeft ? left++ : right++]!;
        if (place % SORT_STEP_ITEMS === 0) yield;
      }
    }
    [sorted, target] = [target, sorted];
  }
  return sorted;
}
