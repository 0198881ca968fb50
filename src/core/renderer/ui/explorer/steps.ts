import type { WorkControl } from './contract.ts';

/** Drives a step generator to its result; answers nothing when the work stopped being wanted. */
export async function drain<Result>(
  steps: Generator<unknown, Result, void>,
  control: WorkControl,
): Promise<Result | undefined> {
  try {
    if (!control.current()) return undefined;
    for (;;) {
      const step = steps.next();
      if (step.done) return step.value;
      const pause = control.checkpoint();
      if (!pause) continue;
      await pause;
      if (!control.current()) return undefined;
    }
  } finally {
    steps.return(undefined as Result);
  }
}

/** Works on all items, a few of them at a time. The results stand in the order of the items. */
export async function mapWithConcurrency<Item, Result>(
  items: readonly Item[],
  limit: number,
  work: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  let next = 0;
  const worker = async (): Promise<void> => {
    while (next < items.length) {
      const at = next;
      next += 1;
      results[at] = await work(items[at]!);
    }
  };
  await Promise.all(Array.from({ length: Math.min(limit, items.length) }, worker));
  return results;
}
