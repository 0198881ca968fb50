import type { TreeEntry } from '../contract.ts';
import { ROWS_PER_STEP } from '../limits.ts';

interface TreeRoot {
  readonly path: string;
  readonly name: string;
}

/** A row of the tree as it is drawn. */
export interface TreeRow {
  /** Tells the row apart, and stays the same while the roots do. */
  readonly key: string;
  readonly entry: TreeEntry;
  /** The folder that listed it; none for a root. */
  readonly parentPath: string | undefined;
  readonly rootPath: string;
  readonly depth: number;
  readonly isRoot: boolean;
  readonly expanded: boolean;
  /** Its place among the entries of its folder, counted from one, and their number. */
  readonly position: number;
  readonly siblings: number;
}

/** The rows of one listing, as far as they were ever visible. */
interface RowBlock {
  readonly directory: string;
  readonly root: number;
  readonly rootPath: string;
  readonly depth: number;
  readonly entries: readonly TreeEntry[];
  readonly rows: TreeRow[];
}

type RowBlocks = ReadonlyMap<string, RowBlock>;

export interface TreeProjection {
  /** From top to bottom. */
  readonly rows: readonly TreeRow[];
  /** For the next projection, which takes over the rows of unchanged listings. */
  readonly blocks: RowBlocks;
}

/**
 * The visible rows: roots, and what lies in open folders. A folder that lists one of its own ancestors is shown, but
 * not entered again. One step stands for some rows.
 */
export function* projectTreeRows(
  roots: readonly TreeRoot[],
  expanded: ReadonlySet<string>,
  listings: ReadonlyMap<string, readonly TreeEntry[]>,
  earlier: RowBlocks = new Map(),
): Generator<void, TreeProjection, void> {
  const rows: TreeRow[] = [];
  const blocks = new Map<string, RowBlock>();
  const blockOf = (directory: string, root: number, depth: number): RowBlock => {
    const id = `${root} ${directory}`;
    const entries = listings.get(directory) ?? [];
    const known = earlier.get(id);
    const rootPath = roots[root]!.path;
    const isCurrent = known?.entries === entries && known.depth === depth && known.rootPath === rootPath;
    const block = isCurrent ? known : { directory, root, rootPath, depth, entries, rows: [] };
    blocks.set(id, block);
    return block;
  };
  for (const [root, { path, name }] of roots.entries()) {
    const isOpen = expanded.has(path);
    rows.push({
      key: `${root}`,
      entry: { name, path, type: 'directory' },
      parentPath: undefined,
      rootPath: path,
      depth: 0,
      isRoot: true,
      expanded: isOpen,
      position: root + 1,
      siblings: roots.length,
    });
    if (!isOpen) continue;
    const stack = [{ block: blockOf(path, root, 1), next: 0 }];
    const ancestors = new Set([path]);
    for (let frame = stack.at(-1); frame; frame = stack.at(-1)) {
      const { block, next } = frame;
      const entry = block.entries[next];
      if (!entry) {
        ancestors.delete(block.directory);
        stack.pop();
        continue;
      }
      const isOpenFolder = entry.type === 'directory' && expanded.has(entry.path);
      rows.push(rowAt(block, next, isOpenFolder));
      frame.next += 1;
      if (rows.length % ROWS_PER_STEP === 0) yield;
      if (!isOpenFolder || ancestors.has(entry.path)) continue;
      ancestors.add(entry.path);
      stack.push({ block: blockOf(entry.path, root, stack.length + 1), next: 0 });
    }
  }
  return { rows, blocks };
}

function rowAt(block: RowBlock, at: number, expanded: boolean): TreeRow {
  const known = block.rows[at];
  if (known?.expanded === expanded) return known;
  const { depth, directory, entries, root, rootPath } = block;
  const entry = entries[at]!;
  const row = known
    ? { ...known, expanded }
    : {
        key: `${root}:${entry.path}`,
        entry,
        parentPath: directory,
        rootPath,
        depth,
        isRoot: false,
        expanded,
        position: at + 1,
        siblings: entries.length,
      };
  block.rows[at] = row;
  return row;
}
