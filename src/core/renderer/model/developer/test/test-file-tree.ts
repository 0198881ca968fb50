import type { DiscoveredTestFile } from '#contracts/shared/developer/test/requests.ts';
import type { TestResultNode, TestRunResult } from '#contracts/shared/developer/test/results.ts';
import type { TestCandidate } from '#core/shared/developer/test/go-candidates.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { TestNodeState, TestTreeNode } from './contract.ts';
import type { TestOutcome } from './test-batch-outcome.ts';

export interface TestFile extends DiscoveredTestFile {
  readonly candidates: readonly TestCandidate[];
  readonly result: TestRunResult | null;
  /** The text may have changed since the result, whose lines then mean nothing. */
  readonly edited: boolean;
  readonly running: boolean;
  readonly continuous: boolean;
  readonly coveragePercent: number | null;
}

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
  const linesNow = file.edited && new Map(file.candidates.map(({ name, startLine }) => [name, startLine]));

  function* project(nodes: readonly TestResultNode[], above: string): Steps<TestTreeNode[]> {
    const projected: TestTreeNode[] = [];
    for (const node of nodes) {
      const { id, kind, name, location, durationMs } = node;
      projected.push({
        id: `${path}\0${id}`,
        kind,
        name,
        path: location?.path ?? path,
        line: (linesNow ? linesNow.get(above + name) : location?.line) ?? null,
        runner,
        state: running ? 'running' : node.status,
        durationMs,
        children: node.children.length > 0 ? yield* project(node.children, `${above}${name} > `) : [],
        result: node,
        flaky: node.flaky === true || flaky.has(id),
      });
      yield;
    }
    return projected;
  }

  const children = yield* project(result?.roots ?? [], '');
  for (const { name, selector, startLine } of candidatesLeftOut(file)) {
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

/** A run of one test, or one that reported none, doesn't make the others vanish. */
function candidatesLeftOut({ candidates, result }: TestFile): readonly TestCandidate[] {
  if (!result || result.roots.length === 0) return candidates;
  const { scope } = result;
  return scope.kind === 'node' ? candidates.filter(({ selector }) => selector !== scope.selector) : [];
}
