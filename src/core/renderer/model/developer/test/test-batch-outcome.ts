import type { TestRunResult, TestStatus } from '#contracts/shared/developer/test/results.ts';

export type TestOutcome = Pick<TestRunResult, 'outcome' | 'counts'>;

/** What files that run one after another have come to, by their paths. Null for one without a result. */
export type TestBatch = Map<string, TestOutcome | null>;

/** It is completed only when each of its files is. */
export function outcomeOfBatch(batch: Readonly<TestBatch>): TestOutcome {
  const outcomes = [...batch.values()];
  const sum = (status: TestStatus): number =>
    outcomes.reduce((total, outcome) => total + (outcome?.counts[status] ?? 0), 0);
  return {
    outcome: outcomes.every((outcome) => outcome?.outcome === 'completed') ? 'completed' : 'parse-limited',
    counts: { passed: sum('passed'), failed: sum('failed'), skipped: sum('skipped'), errored: sum('errored') },
  };
}
