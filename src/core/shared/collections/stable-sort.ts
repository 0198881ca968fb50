/**
 * Sorts a list in steps small enough for any scheduler: each step copies or places one item. The
 * finished generator answers a new list; equal items keep their order. `compare` answers a number
 * above 0 when the first item belongs after the second.
 */
export function* stableSortSteps<T>(
  items: readonly T[],
  compare: (left: T, right: T) => number,
): Generator<void, T[], void> {
  const { length } = items;
  let sorted: T[] = [];
  for (const item of items) {
    sorted.push(item);
    yield;
  }
  let target = Array.from<T>({ length });
  for (let width = 1; width < length; width *= 2) {
    for (let start = 0; start < length; start += 2 * width) {
      const middle = Math.min(start + width, length);
      const end = Math.min(start + 2 * width, length);
      let left = start;
      let right = middle;
      for (let place = start; place < end; place += 1) {
        const takeLeft = left < middle && (right >= end || !(compare(sorted[left]!, sorted[right]!) > 0));
        target[place] = sorted[takeLeft ? left++ : right++]!;
        yield;
      }
    }
    [sorted, target] = [target, sorted];
  }
  return sorted;
}
