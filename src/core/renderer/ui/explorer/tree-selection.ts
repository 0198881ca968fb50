import { EMPTY_PROJECTION, type TreeProjection, type TreeRow } from './tree-rows.ts';

/** Which rows the person chose, and which one the keyboard acts on. Both survive a refresh of the tree. */
export class TreeSelection {
  #projection = EMPTY_PROJECTION;
  #paths: ReadonlySet<string> = new Set();
  #active: string | undefined;
  /** Where a range with Shift begins. */
  #anchor: string | undefined;

  get paths(): ReadonlySet<string> {
    return this.#paths;
  }

  get activeKey(): string | undefined {
    return this.#active;
  }

  /** -1 for none. */
  get activeIndex(): number {
    return this.#indexOf(this.#active);
  }

  get activeRow(): TreeRow | undefined {
    return this.#projection.rows[this.activeIndex];
  }

  /** The rows changed. What is gone is not chosen any more; the keyboard goes on beside it. */
  project(projection: TreeProjection): void {
    const before = this.#projection;
    const active = this.activeRow;
    const index = this.activeIndex;
    this.#projection = projection;
    this.#paths = new Set([...this.#paths].filter((path) => projection.byPath.has(path)));
    if (!active || projection.byKey.has(active.key)) return;
    const successor = successorOf(active, index, before, projection);
    this.#active = successor?.key;
    this.#anchor = this.#active;
    if (successor && this.#paths.size === 0) this.#paths = new Set([successor.entry.path]);
  }

  /** Chooses exactly these paths. */
  setSelection(paths: readonly string[]): void {
    this.#paths = new Set(paths);
  }

  /** Chooses one row alone. */
  choose(row: TreeRow): void {
    this.#paths = new Set([row.entry.path]);
    this.#active = row.key;
    this.#anchor = row.key;
  }

  /** Adds a row to the chosen ones, or takes it off them. */
  toggle(row: TreeRow): void {
    const { path } = row.entry;
    this.#paths = this.#paths.has(path) ? this.#paths.difference(new Set([path])) : new Set([...this.#paths, path]);
    this.#active = row.key;
    this.#anchor = row.key;
  }

  /** Chooses everything from the row where the range began to this one. */
  extendTo(row: TreeRow): void {
    const { byKey, rows } = this.#projection;
    const to = byKey.get(row.key) ?? 0;
    const from = Math.max(0, this.#indexOf(this.#anchor));
    this.#paths = new Set(rows.slice(Math.min(from, to), Math.max(from, to) + 1).map(({ entry }) => entry.path));
    this.#active = row.key;
  }

  /** The paths that an action on a row is meant for: all chosen ones if it is among them. */
  targetsFor(path: string): readonly string[] {
    return this.#paths.has(path) ? [...this.#paths] : [path];
  }

  #indexOf(key: string | undefined): number {
    return key === undefined ? -1 : (this.#projection.byKey.get(key) ?? -1);
  }
}

/** After a folder was closed, that folder; after a deletion, what took the place. */
function successorOf(
  gone: TreeRow,
  index: number,
  before: TreeProjection,
  { byKey, byPath, rows }: TreeProjection,
): TreeRow | undefined {
  for (let parent = gone.parentPath; parent !== undefined;) {
    const row = rows[byPath.get(parent) ?? -1];
    if (row && !row.expanded) return row;
    if (row) break;
    parent = before.rows[before.byPath.get(parent) ?? -1]?.parentPath;
  }
  for (let at = index + 1; at < before.rows.length; at += 1) {
    const row = rows[byKey.get(before.rows[at]!.key) ?? -1];
    if (row) return row;
  }
  return rows.at(-1);
}
