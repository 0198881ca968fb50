/*
 * Checks the stepwise sort against the platform's own sort for lengths around and far above one
 * step.
 */
import { expect, it } from 'vitest';
import { SORT_STEP_ITEMS, stableSortSteps } from './stable-sort.ts';

function run<T>(steps: Generator<void, T, void>): { readonly value: T; readonly count: number } {
  for (let count = 0; ; count += 1) {
    const step = steps.next();
    if (step.done) return { value: step.value, count };
  }
}

it('sorts like the platform, in the promised number of steps, and leaves the input alone', () => {
  for (const length of [0, 1, 2, 3, 7, 8, 9, 100, 1000]) {
    // Only five distinct keys occur, so ties abound, and `index` shows whether equal items kept
    // their order.
    const items = Array.from({ length }, (_, index) => ({ key: (index * 7919) % 5, index }));
    const before = [...items];
    const compare = (left: { key: number }, right: { key: number }) => left.key - right.key;
    const { value, count } = run(stableSortSteps(items, compare));
    expect(value, `${length} items`).toEqual(items.toSorted(compare));
    expect(value).not.toBe(items);
    expect(items).toEqual(before);
    const steps = Math.ceil(length / SORT_STEP_ITEMS);
    // One round sorts the runs, then each doubling merges them: 100 items make 4 + 4 * 2 = 12
    // steps.
    expect(count).toBe(steps + steps * Math.ceil(Math.log2(Math.max(1, steps))));
  }
});
