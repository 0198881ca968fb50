/** The tree of tests as a flat list of the rows that filters and collapsed branches leave. */
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { isFailure, type TestNodeState, type TestTreeNode } from '../../../model/developer/test/contract.ts';
import { depthFirst } from '../../../model/developer/test/result-walk.ts';

export interface TestingRow {
  readonly node: TestTreeNode;
  /** 1 for a root. */
  readonly level: number;
  /**
   * Also true for a node without children, unless its id is collapsed.
   */
  readonly expanded: boolean;
  /** From 1, among the visible siblings. */
  readonly position: number;
  readonly siblings: number;
}

/** Of the whole tree, whatever the filters. */
export interface TestingSummary {
  /**
   * Nodes of kind 'test' only.
   */
  total: number;
  files: number;
  continuous: boolean;
  readonly counts: Record<TestNodeState, number>;
  readonly failed: TestTreeNode[];
}

/**
 * Keeps its inputs beside the rows, so that the next projection can tell whether this one still
 * holds.
 */
export interface TestingProjection {
  readonly roots: readonly TestTreeNode[];
  readonly filter: string;
  readonly state: string;
  readonly expansion: number;
  readonly rows: readonly TestingRow[];
  /** The index of an id's first row. */
  readonly byId: ReadonlyMap<string, number>;
  readonly stats: Readonly<TestingSummary>;
}

/**
 * Works in two passes: `visibleOf` walks the whole tree from the leaves up, counts it and notes
 * the visible children, then `emit` flattens those from the roots down. Both yield after each
 * node, so that the caller can spread a large tree over several slices.
 */
export function* projectTestingTree(
  roots: readonly TestTreeNode[],
  filter: string,
  state: string,
  expansion: { readonly version: number; readonly collapsed: (id: string) => boolean },
  previous: TestingProjection | null,
): Steps<TestingProjection> {
  // The roots are compared by identity, so a changed tree has to come as another array.
  const isSame = previous?.roots === roots && previous.filter === filter && previous.state === state;
  if (isSame && previous.expansion === expansion.version) return previous;
  const stats = emptyTestingSummary();
  const visibleChildren = new Map<TestTreeNode, readonly TestTreeNode[]>();
  const rows: TestingRow[] = [];
  const byId = new Map<string, number>();

  function* visibleOf(nodes: readonly TestTreeNode[]): Steps<TestTreeNode[]> {
    const visible: TestTreeNode[] = [];
    for (const node of nodes) {
      // Counted before any filter is asked, which is why hidden tests are in the summary too.
      includeTestingNode(stats, node);
      const children = node.children.length > 0 ? yield* visibleOf(node.children) : [];
      if (children.length > 0) visibleChildren.set(node, children);
      // A branch stays if something below it is visible, even when it doesn't match itself. A
      // branch that matches doesn't bring along children that don't.
      if (children.length > 0 || matches(node, filter, state)) visible.push(node);
      yield;
    }
    return visible;
  }
  function* emit(nodes: readonly TestTreeNode[], level: number): Steps {
    for (const [index, node] of nodes.entries()) {
      // A filter opens the branches without touching the collapsed ids, so they are closed again
      // once it is cleared.
      const expanded = filter !== '' || state !== '' || !expansion.collapsed(node.id);
      if (!byId.has(node.id)) byId.set(node.id, rows.length);
      rows.push({ node, level, expanded, position: index + 1, siblings: nodes.length });
      yield;
      const children = visibleChildren.get(node);
      if (expanded && children) yield* emit(children, level + 1);
    }
  }

  // The first pass must be complete before `emit` starts, because a row needs the final number of
  // its siblings.
  yield* emit(yield* visibleOf(roots), 1);
  return { roots, filter, state, expansion: expansion.version, rows, byId, stats };
}

/** The project stays open, so that its files show. */
export function* collapseTestingBranches(
  roots: readonly TestTreeNode[],
  previous: ReadonlySet<string>,
): Steps<Set<string>> {
  // A copy, so that a projection still using the former set doesn't see it change.
  const collapsed = new Set(previous);
  for (const { id, kind, children } of depthFirst(roots)) {
    if (children.length > 0 && kind !== 'project') collapsed.add(id);
    yield;
  }
  return collapsed;
}

/**
 * A project shows only through a visible child, so a filter without a match leaves no rows. The
 * filter must come in lower case, as only the node's text is lowered here.
 */
function matches(node: TestTreeNode, filter: string, state: string): boolean {
  if (node.kind === 'project') return false;
  if (filter !== '' && !`${node.name} ${node.path ?? ''}`.toLocaleLowerCase().includes(filter)) return false;
  // Flaky is a mark beside the state, so it can't be compared with `node.state` like the others.
  if (state === 'flaky') return node.flaky === true;
  return state === 'failed' ? isFailure(node.state) : state === '' || state === node.state;
}

function emptyTestingSummary(): TestingSummary {
  const counts = { passed: 0, failed: 0, errored: 0, skipped: 0, running: 0, 'not-run': 0 };
  return { total: 0, files: 0, continuous: false, counts, failed: [] };
}

function includeTestingNode(stats: TestingSummary, node: TestTreeNode): void {
  if (node.kind === 'file') stats.files += 1;
  if (node.continuous) stats.continuous = true;
  if (node.kind !== 'test') return;
  stats.total += 1;
  stats.counts[node.state] += 1;
  if (isFailure(node.state)) stats.failed.push(node);
}
