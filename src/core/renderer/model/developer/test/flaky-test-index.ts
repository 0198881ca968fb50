/*
 * Goes through the recorded runs in steps that a caller can spread out, gathers the ids of passed
 * and of failed tests in two sets, and answers those found in both. An errored or skipped test
 * counts for neither side.
 */
import { IDE_TESTING_LIMITS } from '#contracts/shared/developer/test/limits.ts';
import type { TestRunResult } from '#contracts/shared/developer/test/results.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { depthFirst, validResultSteps } from './result-walk.ts';

/** The ids of the tests that both passed and failed at the latest revision, in the runs of one file. */
export function* flakyTestIndexSteps(history: readonly TestRunResult[]): Steps<ReadonlySet<string>> {
  const latest = history.at(-1)?.ref.revision;
  // Only runs at the last one's revision count: failed@1 passed@1 passed@2 leaves a single pass,
  // so nothing is flaky.
  const runs = history.slice(-IDE_TESTING_LIMITS.history).filter(({ ref }) => ref.revision === latest);
  const seen = { passed: new Set<string>(), failed: new Set<string>() };
  const flaky = new Set<string>();
  for (const run of runs) {
    if (run.outcome !== 'completed' || !(yield* validResultSteps(run))) continue;
    for (const { id, kind, status } of depthFirst(run.roots)) {
      if (kind === 'test' && (status === 'passed' || status === 'failed')) {
        seen[status].add(id);
        if (seen.passed.has(id) && seen.failed.has(id)) flaky.add(id);
      }
      yield;
    }
  }
  return flaky;
}
