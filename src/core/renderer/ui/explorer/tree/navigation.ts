import { relativeWithin } from '#core/shared/files/path-relation.ts';
import { isInside, joinPath } from '../paths.ts';
import type { TreeRefresh } from './refresh.ts';
import type { TreeRow } from './rows.ts';
import type { TreeSelection } from './selection.ts';
import type { TreeState } from './state.ts';
import type { TreeVirtual } from './virtual.ts';

interface TreeNavigationPorts {
  readonly tree: HTMLElement;
  readonly state: TreeState;
  readonly selection: TreeSelection;
  readonly view: TreeVirtual<TreeRow>;
  readonly refresh: TreeRefresh;
  isPaused(): boolean;
}

/** Moves through the tree, opens and closes its folders, and finds the row of a path. */
export class TreeNavigation {
  readonly #ports: TreeNavigationPorts;
  #rows: readonly TreeRow[] = [];
  #reveals = 0;
  /** The active row must come into sight as soon as the tree has a height. */
  #isScrollPending = false;

  constructor(ports: TreeNavigationPorts) {
    this.#ports = ports;
  }

  get rows(): readonly TreeRow[] {
    return this.#rows;
  }

  rowOfPath(path: string): TreeRow | undefined {
    return this.#rows.find(({ entry }) => entry.path === path);
  }

  rowOfKey(key: string | undefined): TreeRow | undefined {
    return key === undefined ? undefined : this.#rows.find((row) => row.key === key);
  }

  /** The tree has other rows now. */
  commitRows(rows: readonly TreeRow[]): void {
    const { selection, view } = this.#ports;
    const isBack = !view.isVisible;
    this.#rows = rows;
    selection.project(rows);
    view.show(rows);
    if (isBack) this.#scrollToActive();
  }

  /** The tree shows no rows any more. */
  forgetRows(): void {
    this.#rows = [];
    this.#ports.selection.project([]);
  }

  /** Moves the keyboard to a row, which is then the only chosen one, or the end of the chosen range. */
  moveTo(index: number, isRange = false): void {
    const { selection } = this.#ports;
    const row = this.#rows[Math.max(0, Math.min(index, this.#rows.length - 1))];
    if (!row) return;
    if (isRange) selection.extendTo(row);
    else selection.choose(row);
    this.#ports.view.repaint();
    this.#scrollToActive();
  }

  /** Makes the row of a path the only chosen one, where it is. */
  choose(path: string): void {
    const row = this.rowOfPath(path);
    if (row) this.#ports.selection.choose(row);
    this.repaint();
  }

  repaint(): void {
    this.#ports.view.repaint();
  }

  async setExpanded(row: TreeRow, isExpanded: boolean): Promise<void> {
    const { refresh, state } = this.#ports;
    const { path, type } = row.entry;
    if (type !== 'directory' || state.expanded.has(path) === isExpanded) return;
    refresh.cancelExpandAll();
    if (isExpanded) {
      state.expanded.add(path);
      // Not everything is followed on disk, such as installed packages.
      state.markDirty(path);
    } else {
      state.expanded.delete(path);
    }
    await refresh.requestRefresh();
  }

  /** Opens a folder, whose contents are in the tree when the answer comes. */
  async openFolder(path: string): Promise<void> {
    const row = this.rowOfPath(path);
    if (row) await this.setExpanded(row, true);
    else await this.revealPath(path);
  }

  /** The element of a row, brought into sight; none for a path that the tree doesn't show. */
  ensureTreeRowRendered(path: string): HTMLElement | undefined {
    const { view } = this.#ports;
    const row = this.rowOfPath(path);
    if (!row) return undefined;
    view.scrollTo(this.#rows.indexOf(row));
    return view.elementOf(row.key);
  }

  /** Closes every folder but the roots. */
  async collapseAllDirs(): Promise<void> {
    const { refresh, state } = this.#ports;
    refresh.cancelExpandAll();
    for (const path of state.expanded) if (!state.roots.includes(path)) state.expanded.delete(path);
    await refresh.requestRefresh();
  }

  expandAllDirs(): Promise<void> {
    return this.#ports.refresh.expandAll();
  }

  /** Opens the folders above a path and chooses its row. A later call, or other roots, take its place. */
  async revealPath(path: string): Promise<void> {
    const { isPaused, refresh, selection, state, view } = this.#ports;
    this.#reveals += 1;
    const reveal = this.#reveals;
    const root = state.roots.filter((each) => isInside(path, each)).toSorted((a, b) => b.length - a.length)[0];
    if (root === undefined || isPaused()) return;
    let target = root;
    let isComplete = true;
    for (const name of relativeWithin(root, path)?.split('/').filter(Boolean) ?? []) {
      isComplete &&= state.expanded.has(target);
      state.expanded.add(target);
      const folder = target;
      target = joinPath(target, name);
      // A file may be newer than the last listing.
      if (isComplete && !this.rowOfPath(target)) state.markDirty(folder);
    }
    if (!isComplete || !this.rowOfPath(target)) await refresh.requestRefresh();
    const row = this.rowOfPath(target);
    if (reveal !== this.#reveals || isPaused() || !row) return;
    selection.choose(row);
    view.repaint();
    this.#scrollToActive();
  }

  cancelReveal(): void {
    this.#reveals += 1;
  }

  /** The tree has another height. */
  resized(): void {
    this.#ports.view.renderVirtualWindow();
    if (this.#isScrollPending) this.#scrollToActive();
  }

  #scrollToActive(): void {
    const { selection, tree, view } = this.#ports;
    this.#isScrollPending = tree.clientHeight === 0;
    if (!this.#isScrollPending && selection.activeIndex >= 0) view.scrollTo(selection.activeIndex);
  }
}
