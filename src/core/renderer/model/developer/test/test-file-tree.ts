import { MAX_TEST_NAME_CHARS } from '#contracts/shared/developer/test/limits.ts';
import type { DiscoveredTestFile } from '#contracts/shared/developer/test/requests.ts';
import type { TestResultNode, TestRunResult } from '#contracts/shared/developer/test/results.ts';
import type { TestRunnerId } from '#contracts/shared/developer/test/runs.ts';
import type { TestCandidate } from '#core/shared/developer/test/go-candidates.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { TestNodeState, TestTreeNode } from './contract.ts';
import type { TestOutcome } from './test-batch-outcome.ts';

export interface TestFile extends DiscoveredTestFile {
  readonly candidates: readonly TestCandidate[];
  readonly result: TestRunResult | null;
  /** The last one of all the file's tests, while the text is the same. */
  readonly whole: TestRunResult | null;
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

  function* project(nodes: readonly TestResultNode[], above: readonly string[]): Steps<TestTreeNode[]> {
    const projected: TestTreeNode[] = [];
    for (const node of nodes) {
      const { id, kind, name, location, durationMs } = node;
      const titles = [...above, name];
      projected.push({
        id: `${path}\0${id}`,
        kind,
        name,
        path: location?.path ?? path,
        line: (linesNow ? linesNow.get(titles.join(' > ')) : location?.line) ?? null,
        runner,
        state: running ? 'running' : node.status,
        durationMs,
        children: node.children.length > 0 ? yield* project(node.children, titles) : [],
        result: node,
        flaky: node.flaky === true || flaky.has(id),
        selector: file.edited ? undefined : selectorOf(node, titles, runner),
      });
      yield;
    }
    return projected;
  }

  const children = yield* project(result?.roots ?? [], []);
  for (const { name, selector, startLine } of [...candidatesLeftOut(file), ...(yield* namesLeftOut(file))]) {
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
      selector: startLine === null ? selector : undefined,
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

/** The same for tests that only an earlier run has named, such as the rows of a table. */
function* namesLeftOut({ candidates, result, whole, runner }: TestFile) {
  const left: { readonly name: string; readonly selector: string; readonly startLine: null }[] = [];
  if (result?.scope.kind !== 'node' || !whole) return left;
  const shown = new Set([result.scope.selector, ...candidates.map(({ selector }) => selector)]);

  function* visit(nodes: readonly TestResultNode[], above: readonly string[]): Steps {
    for (const node of nodes) {
      const titles = [...above, node.name];
      const selector = selectorOf(node, titles, runner);
      if (selector !== undefined && !shown.has(selector))
        left.push({ name: titles.join(' > '), selector, startLine: null });
      yield;
      yield* visit(node.children, titles);
    }
  }
  yield* visit(whole.roots, []);
  return left;
}

/** An error may stand for the whole file, and a name of full length may have been cut. */
function selectorOf(
  { kind, status }: TestResultNode,
  titles: readonly string[],
  runner: TestRunnerId,
): string | undefined {
  const selector = titles.join(' ');
  const isTest = kind === 'test' && status !== 'errored' && selector.length < MAX_TEST_NAME_CHARS;
  return isTest && (runner === 'vitest' || runner === 'jest') ? selector : undefined;
}
