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
