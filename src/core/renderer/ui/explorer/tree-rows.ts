import type { TreeEntry } from './contract.ts';
import { ROWS_PER_STEP } from './limits.ts';

interface TreeRoot {
  readonly path: string;
  readonly name: string;
}

/** A row of the tree as it is drawn. */
export interface TreeRow {
  /** Stays the same while roots and listings do. */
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

export interface TreeProjection {
  readonly rows: readonly TreeRow[];
  /** Row indexes. */
  readonly byKey: ReadonlyMap<string, number>;
  /** Of the first row with a path. */
  readonly byPath: ReadonlyMap<string, number>;
}

export const EMPTY_PROJECTION: TreeProjection = { rows: [], byKey: new Map(), byPath: new Map() };

type Listings = ReadonlyMap<string, readonly TreeEntry[]>;

interface Frame {
  readonly directory: string;
  readonly entries: readonly TreeEntry[];
  next: number;
}

/**
 * The visible rows from top to bottom, with empty steps in between. A folder that lists one of its own ancestors is
 * shown, but not entered again.
 */
function* walkTreeRows(
  roots: readonly TreeRoot[],
  expanded: ReadonlySet<string>,
  listings: Listings,
): Generator<TreeRow | undefined, void, void> {
  const keys = new RowKeys();
  for (const [index, { path, name }] of roots.entries()) {
    const isOpen = expanded.has(path);
    const rootEntry: TreeEntry = { name, path, type: 'directory', size: 0 };
    yield {
      key: keys.of(rootEntry, 'root', index),
      entry: rootEntry,
      parentPath: undefined,
      rootPath: path,
      depth: 0,
      isRoot: true,
      expanded: isOpen,
      position: index + 1,
      siblings: roots.length,
    };
    if (!isOpen) continue;
    const stack: Frame[] = [{ directory: path, entries: listings.get(path) ?? [], next: 0 }];
    const ancestors = new Set([path]);
    for (let frame = stack.at(-1); frame; frame = stack.at(-1)) {
      const entry = frame.entries[frame.next];
      if (!entry) {
        ancestors.delete(frame.directory);
        stack.pop();
        yield undefined;
        continue;
      }
      frame.next += 1;
      const isOpenFolder = entry.type === 'directory' && expanded.has(entry.path);
      yield {
        key: keys.of(entry, 'entry', index),
        entry,
        parentPath: frame.directory,
        rootPath: path,
        depth: stack.length,
        isRoot: false,
        expanded: isOpenFolder,
        position: frame.next,
        siblings: frame.entries.length,
      };
      if (!isOpenFolder || ancestors.has(entry.path)) continue;
      ancestors.add(entry.path);
      stack.push({ directory: entry.path, entries: listings.get(entry.path) ?? [], next: 0 });
    }
  }
}

/** The texts of keys, by root: making them anew would take most of the time of a large tree. */
const keyTexts: WeakMap<TreeEntry, string>[] = [];

/** Tells apart the rows of one walk, even if a path comes twice. */
class RowKeys {
  readonly #used = new Set<string>();

  of(entry: TreeEntry, kind: 'root' | 'entry', root: number): string {
    const known = (keyTexts[root] ??= new WeakMap());
    let text = known.get(entry);
    if (text === undefined) {
      text = JSON.stringify([kind, root, entry.type, entry.path, 0]);
      known.set(entry, text);
    }
    for (let occurrence = 1; this.#used.has(text); occurrence += 1) {
      text = JSON.stringify([kind, root, entry.type, entry.path, occurrence]);
    }
    this.#used.add(text);
    return text;
  }
}

/** All visible rows with their indexes, in steps of some rows. */
export function* projectTreeRows(
  roots: readonly TreeRoot[],
  expanded: ReadonlySet<string>,
  listings: Listings,
): Generator<void, TreeProjection, void> {
  const rows: TreeRow[] = [];
  const byKey = new Map<string, number>();
  const byPath = new Map<string, number>();
  let step = 0;
  for (const row of walkTreeRows(roots, expanded, listings)) {
    if (row) {
      byKey.set(row.key, rows.length);
      if (!byPath.has(row.entry.path)) byPath.set(row.entry.path, rows.length);
      rows.push(row);
    }
    step += 1;
    if (step % ROWS_PER_STEP === 0) yield;
  }
  return { rows, byKey, byPath };
}
