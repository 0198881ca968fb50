import type { TestResultNode, TestRunResult } from '#contracts/shared/developer/test/results.ts';
import { declarationFinder } from '#core/shared/developer/test/candidates.ts';
import { isFailure } from './contract.ts';
import { depthFirst } from './result-walk.ts';
import type { TestFile } from './test-file-tree.ts';

const GRAVEST_FIRST = ['failed', 'errored', 'passed', 'skipped'] as const;

/** What a run says of its file, with what is known from before of the tests that it did not run. */
export function withEarlierTests(latest: TestRunResult, file: TestFile): TestRunResult {
  const { result, candidates } = file;
  if (!result || isOfWholeFile(latest)) return latest;
  const edited = file.edited || isOfOtherText(result, latest);
  if (couldNotLoad(result) && (edited || latest.roots.length > 0)) return latest;
  const declarationOf = declarationFinder(candidates);
  // After an edit, or a run that was to replace them, only failures are worth remembering.
  const isKept = ({ status }: TestResultNode): boolean =>
    isFailure(status) || (!edited && latest.scope.kind === 'node');

  function keep(node: TestResultNode, titles: readonly string[]): TestResultNode[] {
    if (!isKept(node)) return [];
    if (!edited) return [node];
    const line = declarationOf(titles)?.startLine;
    // Its test was renamed or removed.
    if (line === undefined && candidates.length > 0) return [];
    return [{ ...node, location: node.location && { ...node.location, line: line ?? null } }];
  }
  /** In the order of before, so that no row moves. */
  function merged(
    before: readonly TestResultNode[],
    now: readonly TestResultNode[],
    above: readonly string[],
  ): TestResultNode[] {
    const left = [...now];
    const nodes = before.flatMap((node) => {
      const at = left.findIndex((each) => isSameTest(node, each, edited));
      const [again] = at < 0 ? [] : left.splice(at, 1);
      const titles = [...above, node.name];
      if (node.kind === 'test') return again ? [{ ...again, id: node.id }] : keep(node, titles);
      const children = merged(node.children, again?.children ?? [], titles);
      const status = GRAVEST_FIRST.find((each) => children.some((child) => child.status === each));
      return status ? [{ ...node, children, status }] : [];
    });
    const ids = new Set(before.map(({ id }) => id));
    return [...nodes, ...left.map((node) => (ids.has(node.id) ? { ...node, id: `${node.id}+` } : node))];
  }

  const roots = merged(result.roots, latest.roots, []);
  const counts = { passed: 0, failed: 0, skipped: 0, errored: 0 };
  for (const { kind, status } of depthFirst(roots)) if (kind === 'test') counts[status] += 1;
  return { ...latest, roots, counts };
}

export function isOfWholeFile({ scope, outcome }: TestRunResult): boolean {
  return scope.kind === 'file' && outcome === 'completed';
}

/** Also a closed file may have changed. The revisions of an editor and of the disk can't be compared. */
function isOfOtherText({ ref: { revision: before } }: TestRunResult, { ref: { revision: now } }: TestRunResult) {
  return before !== now && before.split(':', 1)[0] === now.split(':', 1)[0];
}

/** A file that has since run a test has no such fault any more. */
function couldNotLoad({ roots }: TestRunResult): boolean {
  return roots.length === 1 && roots[0]?.status === 'errored' && roots[0].location?.line === null;
}

/** Tests with one name are told apart by their lines, while those are the same. */
function isSameTest(before: TestResultNode, now: TestResultNode, edited: boolean): boolean {
  if (before.kind !== now.kind || before.name !== now.name) return false;
  const [line, lineNow] = [before.location?.line ?? null, now.location?.line ?? null];
  return edited || line === null || lineNow === null || line === lineNow;
}
