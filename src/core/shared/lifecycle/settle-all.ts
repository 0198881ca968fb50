/** Waits for all, and fails with one error that carries every failure. */
export async function settleAll(message: string, work: Iterable<unknown>): Promise<void> {
  const failures = failuresIn(await Promise.allSettled(work));
  if (failures.length > 0) throw new AggregateError(failures, message);
}

export function failuresIn(outcomes: readonly PromiseSettledResult<unknown>[]): unknown[] {
  return outcomes.flatMap((outcome): unknown[] => (outcome.status === 'rejected' ? [outcome.reason] : []));
}

/** True when the work settles in time, either way. */
export async function settledWithin(work: Promise<unknown>, ms: number): Promise<boolean> {
  const late = Promise.withResolvers<boolean>();
  const timer = setTimeout(late.resolve, ms, false);
  const settled = work.then(
    () => true,
    () => true,
  );
  try {
    return await Promise.race([settled, late.promise]);
  } finally {
    clearTimeout(timer);
  }
}
