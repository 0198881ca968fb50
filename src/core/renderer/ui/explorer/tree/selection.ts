import type { TreeRow } from './rows.ts';

/** Which rows the person chose, and which one the keyboard acts on. Both survive a refresh of the tree. */
export class TreeSelection {
  #rows: readonly TreeRow[] = [];
  #paths: ReadonlySet<string> = new Set();
  /** Row indexes; -1 for none. */
  #active = -1;
  /** Where a range with Shift begins. */
  #anchor = -1;

  get paths(): ReadonlySet<string> {
    return this.#paths;
  }

  get activeIndex(): number {
    return this.#active;
  }

  get activeRow(): TreeRow | undefined {
    return this.#rows[this.#active];
  }

  /** The rows changed. What is gone is not chosen any more; the keyboard goes on beside it. */
  project(rows: readonly TreeRow[]): void {
    const before = this.#rows;
    const { activeRow } = this;
    const anchorKey = before[this.#anchor]?.key;
    this.#rows = rows;
    this.#paths = presentPaths(rows, this.#paths);
    this.#anchor = indexOfKey(rows, anchorKey);
    const index = indexOfKey(rows, activeRow?.key);
    if (!activeRow || index >= 0) {
      this.#active = index;
      return;
    }
    this.#active = successorOf(activeRow, before, rows);
    this.#anchor = this.#active;
    if (this.activeRow && this.#paths.size === 0) this.#paths = new Set([this.activeRow.entry.path]);
  }

  /** Chooses exactly these paths. */
  setSelection(paths: Iterable<string>): void {
    this.#paths = new Set(paths);
  }

  /** Chooses one row alone. */
  choose(row: TreeRow): void {
    this.#paths = new Set([row.entry.path]);
    this.#active = this.#rows.indexOf(row);
    this.#anchor = this.#active;
  }

  /** Adds a row to the chosen ones, or takes it off them. */
  toggle(row: TreeRow): void {
    const paths = new Set(this.#paths);
    if (!paths.delete(row.entry.path)) paths.add(row.entry.path);
    this.#paths = paths;
    this.#active = this.#rows.indexOf(row);
    this.#anchor = this.#active;
  }

  /** Chooses everything from the row where the range began to this one. */
  extendTo(row: TreeRow): void {
    this.#active = this.#rows.indexOf(row);
    const from = Math.max(0, this.#anchor);
    const [first, last] = [Math.min(from, this.#active), Math.max(from, this.#active)];
    this.#paths = new Set(this.#rows.slice(first, last + 1).map(({ entry }) => entry.path));
  }

  /** The paths that an action on a row is meant for: all chosen ones if it is among them. */
  targetsFor(path: string): readonly string[] {
    return this.#paths.has(path) ? [...this.#paths] : [path];
  }
}

function indexOfKey(rows: readonly TreeRow[], key: string | undefined): number {
  return key === undefined ? -1 : rows.findIndex((row) => row.key === key);
}

function presentPaths(rows: readonly TreeRow[], paths: ReadonlySet<string>): ReadonlySet<string> {
  const present = new Set<string>();
  for (const { entry } of rows) {
    if (present.size === paths.size) break;
    if (paths.has(entry.path)) present.add(entry.path);
  }
  return present;
}

/** After a folder was closed, that folder; after a deletion, what took the place. */
function successorOf(gone: TreeRow, before: readonly TreeRow[], rows: readonly TreeRow[]): number {
  const now = new Map(rows.map((row, index) => [row.key, index]));
  const at = before.indexOf(gone);
  let { depth } = gone;
  for (let above = at - 1; above >= 0 && depth > 0; above -= 1) {
    const parent = before[above]!;
    if (parent.depth >= depth) continue;
    depth = parent.depth;
    const index = now.get(parent.key);
    if (index === undefined) continue;
    if (!rows[index]!.expanded) return index;
    break;
  }
  for (const { key } of before.slice(at + 1)) {
    const index = now.get(key);
    if (index !== undefined) return index;
  }
  return rows.length - 1;
}
