/** What each of the viewer's tables holds. */
import { t } from '#contracts/shared/i18n/translation.ts';
import type {
  HeapConstructorGroup,
  HeapNode,
  ProfileFrame,
  ProfileFunctionRow,
  ProfileTreeNode,
  SampledProfile,
} from '#core/shared/developer/insights/profile-document.ts';
import { profileFunctions } from '#core/shared/developer/insights/profile-presentation.ts';
import { formatAmount, formatNumber } from '../../ui/views/format.ts';
import { frameName } from './flame-graph.ts';
import { MAX_RETAINING_PATH_ENTRIES } from './limits.ts';
import type { ProfileColumn, ProfileTable } from './paged-table.ts';

export interface SourcePorts {
  openSource(frame: ProfileFrame): void;
  /** A frame's file as a person knows it. */
  sourceLabel(file: string): string;
}

/**
 * A key is also the end of a message key: "self" takes its label from `profiles.self`.
 */
function numberColumns(...keys: readonly ('self' | 'total' | 'count' | 'shallow' | 'retained')[]): ProfileColumn[] {
  return keys.map((key) => ({ label: t(`profiles.${key}`), kind: 'number' }));
}

export function functionTable(profile: SampledProfile, ports: SourcePorts): ProfileTable<ProfileFunctionRow> {
  return {
    columns: [
      { label: t('profiles.function') },
      ...numberColumns('self', 'total'),
      { label: t('profiles.source'), kind: 'source' },
    ],
    rows: profileFunctions(profile),
    // A function without a file keeps an empty source cell, so that no line number stands there
    // alone.
    cells: (row) => [
      frameName(row),
      formatAmount(row.self, profile.unit),
      formatAmount(row.total, profile.unit),
      row.file && `${ports.sourceLabel(row.file)}:${row.line}`,
    ],
    // The row serves as the frame itself.
    activate: (row) => ports.openSource(row),
  };
}

interface TreeRow {
  readonly node: ProfileTreeNode;
  readonly level: number;
}

/**
 * Lists the tree depth first, callers above what they called. A stack of its own replaces
 * recursion, so that a deep tree cannot exhaust the call stack.
 */
export function treeTable(
  { frames, unit }: SampledProfile,
  root: ProfileTreeNode,
  ports: SourcePorts,
): ProfileTable<TreeRow> {
  const rows: TreeRow[] = [];
  // Level -1 keeps the root out of the rows and puts its children at level 0, without indentation.
  const pending: TreeRow[] = [{ node: root, level: -1 }];
  for (let row = pending.pop(); row; row = pending.pop()) {
    if (row.level >= 0) rows.push(row);
    // The stack returns the last entry first. Children A and B are pushed as B, A, so A and
    // everything below it come out before B.
    for (const node of row.node.children.toReversed()) pending.push({ node, level: row.level + 1 });
  }
  return {
    columns: [{ label: t('profiles.function') }, ...numberColumns('self', 'total')],
    rows,
    cells: ({ node, level }) => [
      '  '.repeat(level) + frameName(frames[node.frame]!),
      formatAmount(node.self, unit),
      formatAmount(node.total, unit),
    ],
    activate: ({ node }) => ports.openSource(frames[node.frame]!),
  };
}

/**
 * Has no `activate` of its own, since the comparison shows these columns too; the view adds one
 * where a group can be opened.
 */
export function constructorTable(rows: readonly HeapConstructorGroup[]): ProfileTable<HeapConstructorGroup> {
  return {
    columns: [{ label: t('profiles.constructor') }, ...numberColumns('count', 'shallow', 'retained')],
    rows,
    cells: (row) => [frameName(row), String(row.count), formatNumber(row.shallow), formatNumber(row.retained)],
  };
}

/** From the outermost holder down to the object. */
function retainingPath(object: HeapNode, byId: ReadonlyMap<number, HeapNode>): string {
  // Remembers both the order of the walk and the nodes already met, so a circle of parents ends
  // it.
  const path = new Set<HeapNode>();
  let node: HeapNode | undefined = object;
  // Also ends at a node without a parent, at a parent id that `byId` lacks, or at the entry limit.
  // In the last case the outermost holders are missing, because the walk starts at the object.
  while (node && !path.has(node) && path.size < MAX_RETAINING_PATH_ENTRIES) {
    path.add(node);
    node = node.parent === null ? undefined : byId.get(node.parent);
  }
  // Object 7 held by 3, held by 1, is collected as 7, 3, 1 and reads as 1 → 3 → 7.
  return Array.from(path, (each) => `${frameName(each)} #${each.id}`)
    .reverse()
    .join(' → ');
}

/**
 * Ids that `byId` lacks are dropped without a row. The retaining path is worked out in `cells`,
 * and so just for the rows of the page on screen, not for the whole group.
 */
export function objectTable(group: HeapConstructorGroup, byId: ReadonlyMap<number, HeapNode>): ProfileTable<HeapNode> {
  return {
    columns: [
      { label: t('profiles.object') },
      ...numberColumns('shallow', 'retained'),
      { label: t('profiles.retainingPath'), kind: 'source' },
    ],
    rows: group.nodeIds.flatMap((id) => byId.get(id) ?? []),
    cells: (node) => [
      String(node.id),
      formatNumber(node.shallow),
      formatNumber(node.retained),
      retainingPath(node, byId),
    ],
  };
}
