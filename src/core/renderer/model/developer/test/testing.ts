/** Results for the tests of the window's test feature. */
import type { TestResultNode, TestRunResult, TestStatus } from '#contracts/shared/developer/test/results.ts';

/**
 * The name doubles as the id, so two nodes of one name share an id unless `rest` sets another.
 * `rest` is spread last and wins over each default.
 */
export function testNode(name: string, status: TestStatus, rest: Partial<TestResultNode> = {}): TestResultNode {
  return { id: name, kind: 'test', name, status, location: null, durationMs: 1, children: [], ...rest };
}

export function runResult(path: string, roots: TestResultNode[], rest: Partial<TestRunResult> = {}): TestRunResult {
  // Looks at the roots alone: a failed suite with two failed children counts as one failure, so
  // nested trees need `counts` in `rest`.
  const count = (wanted: TestStatus): number => roots.filter(({ status }) => status === wanted).length;
  return {
    contractVersion: 1,
    ref: { runId: 'run', runner: 'vitest', workspaceId: 'project', generation: 1, revision: 'editor:0' },
    scope: { kind: 'file', path, selector: null },
    outcome: 'completed',
    exitCode: 0,
    durationMs: 1,
    counts: { passed: count('passed'), failed: count('failed'), skipped: count('skipped'), errored: count('errored') },
    roots,
    ...rest,
  };
}
