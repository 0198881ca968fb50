/** What the window knows of a plugin's tree. No node lies below the depth ceiling, so no walk goes there. */
import { PLUGIN_TREE_LIMITS } from '#contracts/plugin-api/views/operations/limits.ts';
import type { PluginTreeRow } from '#contracts/plugin-api/views/operations/widget-properties.ts';

export interface TreeNode {
  row: PluginTreeRow;
  readonly parent: TreeNode | undefined;
  /** 0 for the root. */
  readonly depth: number;
  expanded: boolean;
  /** Undefined until the first answer. They stay while they are read again, and with them the cursor. */
  children: readonly TreeNode[] | undefined;
  loading: boolean;
  /** No further children can come. */
  settled: boolean;
}

export function createTreeRoot(): TreeNode {
  return { ...createNode({ id: '', label: '', hasChildren: true }, undefined), expanded: true };
}

export function isBranchLike({ row, children, settled }: TreeNode): boolean {
  return row.hasChildren === true || (children?.length ?? 0) > 0 || !settled;
}

/** Takes an answer, or the lack of one. A row whose id comes again keeps its node, so what was open stays open. */
export function storeChildren(node: TreeNode, rows: readonly PluginTreeRow[] | null): void {
  const taken = node.depth < PLUGIN_TREE_LIMITS.depth ? rows : null;
  const before = new Map(node.children?.map((child) => [child.row.id, child]));
  const children = new Map<string, TreeNode>();
  for (const row of taken ?? []) {
    if (children.has(row.id)) continue;
    const known = before.get(row.id);
    const isSameKind = known !== undefined && Boolean(known.row.hasChildren) === Boolean(row.hasChildren);
    children.set(row.id, isSameKind ? Object.assign(known, { row }) : createNode(row, node));
  }
  node.children = [...children.values()];
  node.settled = taken === null;
}

/** Depth first, each node before its children; with `onlyOpen` the rows that are seen. */
export function* descendants(node: TreeNode, onlyOpen = false): Generator<TreeNode, void> {
  for (const child of node.children ?? []) {
    yield child;
    if (child.children?.length && (child.expanded || !onlyOpen)) yield* descendants(child, onlyOpen);
  }
}

/** The loaded nodes of these ids, in their order. Of two nodes with one id the upper counts. */
export function findNodes(root: TreeNode, ids: readonly string[]): TreeNode[] {
  const found = new Map<string, TreeNode | undefined>(ids.map((id) => [id, undefined]));
  for (const node of descendants(root)) {
    const { id } = node.row;
    if (found.has(id) && !found.get(id)) found.set(id, node);
  }
  return [...found.values()].filter((node) => node !== undefined);
}

function createNode(row: PluginTreeRow, parent: TreeNode | undefined): TreeNode {
  const isLeaf = row.hasChildren !== true;
  const depth = parent ? parent.depth + 1 : 0;
  return { row, parent, depth, expanded: false, children: isLeaf ? [] : undefined, loading: false, settled: isLeaf };
}
