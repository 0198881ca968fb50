/** Waits for all, and fails with one error that carries every failure. */
export async function settleAll(message: string, work: Iterable<unknown>): Promise<void> {
  const failures = failuresIn(await Promise.allSettled(work));
  if (failures.length > 0) throw new AggregateError(failures, message);
}

export function failuresIn(outcomes: readonly PromiseSettledResult<unknown>[]): unknown[] {
  return outcomes.flatMap((outcome): unknown[] => (outcome.status === 'rejected' ? [outcome.reason] : []));
}
