import { MAX_TEST_NAME_CHARS } from '#contracts/shared/developer/test/limits.ts';
import type { DiscoveredTestFile } from '#contracts/shared/developer/test/requests.ts';
import type { TestResultNode, TestRunResult } from '#contracts/shared/developer/test/results.ts';
import type { TestRunnerId } from '#contracts/shared/developer/test/runs.ts';
import { declarationFinder, type TestCandidate } from '#core/shared/developer/test/candidates.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { TestNodeState, TestTreeNode } from './contract.ts';
import { isOfWholeFile } from './earlier-tests.ts';
import type { TestOutcome } from './test-batch-outcome.ts';

export interface TestFile extends DiscoveredTestFile {
  readonly candidates: readonly TestCandidate[];
  /** The last one, with what earlier ones have told of tests that it did not run. */
  readonly result: TestRunResult | null;
  /** The text may have changed since the result, whose lines then mean nothing. */
  readonly edited: boolean;
  readonly running: boolean;
  readonly continuous: boolean;
  readonly coveragePercent: number | null;
}

/** How a runner is asked for one test by the titles that a run gave it, also for a row of a table. */
const SELECTORS: Partial<Record<TestRunnerId, (titles: readonly string[], path: string) => string>> = {
  vitest: (titles) => titles.join(' '),
  jest: (titles) => titles.join(' '),
  pytest: (titles, path) => [path, ...titles].join('::'),
};

/** Only a run that came to its end with a passed test is green. */
export function stateOfResult(result: TestOutcome | null): TestNodeState {
  if (!result) return 'not-run';
  const { passed, failed, errored, skipped } = result.counts;
  if (failed + errored > 0) return 'failed';
  if (result.outcome === 'completed' && passed > 0) return 'passed';
  return skipped > 0 ? 'skipped' : 'not-run';
}

export function* projectTestFile(file: TestFile, flaky: ReadonlySet<string>): Steps<TestTreeNode> {
  const { path, runner, result, running, continuous, coveragePercent } = file;
  const isWhole = result !== null && isOfWholeFile(result);
  const declarationOf = file.edited || !isWhole ? declarationFinder(file.candidates) : null;
  const reported = new Set<TestCandidate>();

  function* project(nodes: readonly TestResultNode[], above: readonly string[]): Steps<TestTreeNode[]> {
    const projected: TestTreeNode[] = [];
    for (const node of nodes) {
      const { id, kind, name, location, durationMs } = node;
      const titles = [...above, name];
      const declared = kind === 'test' ? declarationOf?.(titles, file.edited ? undefined : location?.line) : undefined;
      if (declared) reported.add(declared);
      projected.push({
        id: `${path}\0${id}`,
        kind,
        name,
        path: location?.path ?? path,
        line: (file.edited ? declared?.startLine : location?.line) ?? null,
        runner,
        state: running ? 'running' : node.status,
        durationMs,
        children: node.children.length > 0 ? yield* project(node.children, titles) : [],
        result: node,
        flaky: node.flaky === true || flaky.has(id),
        selector: file.edited ? undefined : selectorOf(node, titles, file),
      });
      yield;
    }
    return projected;
  }

  const children = yield* project(result?.roots ?? [], []);
  // A run of one test, or one that reported none, doesn't make the others vanish.
  const isComplete = isWhole && children.length > 0;
  for (const candidate of isComplete ? [] : file.candidates) {
    if (reported.has(candidate)) continue;
    const { name, selector, startLine } = candidate;
    children.push({
      id: `${path}\0${selector}`,
      kind: 'test',
      name,
      path,
      line: startLine,
      runner,
      state: running ? 'running' : 'not-run',
      durationMs: null,
      children: [],
    });
    yield;
  }
  return {
    id: path,
    kind: 'file',
    name: path,
    path,
    line: null,
    runner,
    state: running ? 'running' : stateOfResult(result),
    durationMs: result?.durationMs ?? null,
    children,
    continuous,
    coveragePercent,
  };
}

/** An error may stand for the whole file, and a name of full length may have been cut. */
function selectorOf(
  { kind, status }: TestResultNode,
  titles: readonly string[],
  { runner, path }: TestFile,
): string | undefined {
  const selector = SELECTORS[runner]?.(titles, path);
  const isTest = kind === 'test' && status !== 'errored';
  return isTest && selector !== undefined && selector.length < MAX_TEST_NAME_CHARS ? selector : undefined;
}
