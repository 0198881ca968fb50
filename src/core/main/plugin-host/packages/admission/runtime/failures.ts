/** Runs every step, also after one has failed, and answers the failures. */
export async function failuresOf(steps: Iterable<() => unknown>): Promise<unknown[]> {
  const failures: unknown[] = [];
  for (const step of steps) {
    try {
      await step();
    } catch (error) {
      failures.push(error);
    }
  }
  return failures;
}

/** Like `failuresOf`, with all steps at once. */
export async function concurrentFailuresOf(steps: readonly (() => unknown)[]): Promise<unknown[]> {
  return (await Promise.all(steps.map((step) => failuresOf([step])))).flat();
}

/** One failure as it is; several as one aggregate. */
export function throwFailures(failures: readonly unknown[], message: string): void {
  if (failures.length === 1) throw failures[0];
  if (failures.length > 1) throw new AggregateError(failures, message);
}

export function messageOr(error: unknown, fallback: string): string {
  return error instanceof Error ? error.message : fallback;
}
