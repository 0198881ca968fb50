import type { FolderChanges } from '#contracts/shared/files/file-records.ts';
import { retargetPath } from '#core/shared/files/moved-path.ts';
import { TreeDirectoryCache } from '../directory-cache.ts';
import { isBelow, isInside, isSameList, parentInsideRoot } from '../paths.ts';

/** Which folders the tree shows, which of them are open, and what is known of their contents. */
export class TreeState {
  /** Folders open in the tree, roots included. One that is gone from disk comes back open. */
  readonly expanded = new Set<string>();
  /**
   * Folders whose listing must be read again, each with the number of its latest change: a read takes away only the mark
   * that it began with.
   */
  readonly dirtyDirectories = new Map<string, number>();
  /** Folders that couldn't be listed. */
  readonly unreadable = new Set<string>();
  readonly directoryCache: TreeDirectoryCache;
  #roots: readonly string[] = [];
  #changes = 0;

  constructor(directoryCacheLimit: number) {
    this.directoryCache = new TreeDirectoryCache(directoryCacheLimit, this.expanded, this.dirtyDirectories);
  }

  /** The first one is the project. */
  get roots(): readonly string[] {
    return this.#roots;
  }

  /** Shows other roots, new ones open. Answers whether anything changed. */
  setRoots(roots: readonly string[]): boolean {
    const before = this.#roots;
    if (isSameList(before, roots)) return false;
    this.#roots = [...roots];
    const isGone = (path: string): boolean => !roots.some((root) => isInside(path, root));
    for (const marks of [this.expanded, this.dirtyDirectories, this.unreadable]) {
      for (const path of marks.keys()) if (isGone(path)) marks.delete(path);
    }
    for (const path of this.directoryCache.keys()) if (isGone(path)) this.directoryCache.delete(path);
    for (const root of roots) if (!before.includes(root)) this.expanded.add(root);
    return true;
  }

  /**
   * Marks the listings that a change on disk may have made old. What happened to a path is never guessed: the next
   * listing of its folder tells. Answers false for a batch of another folder.
   */
  applyChanges({ path: root, paths, bulk }: FolderChanges): boolean {
    if (!this.#roots.includes(root)) return false;
    if (bulk || paths.length === 0) {
      this.invalidateRoots([root]);
      return true;
    }
    for (const path of paths) {
      if (!isInside(path, root)) continue;
      const parent = parentInsideRoot(path, root);
      if (parent === root || this.#isKnown(parent)) this.markDirty(parent);
      if (isBelow(path, root) && this.#isKnown(path)) this.markDirty(path);
    }
    return true;
  }

  /** Folders that were open are open at their new place too. */
  followMove(oldPath: string, newPath: string): void {
    const open = [...this.expanded].filter((path) => isInside(path, oldPath));
    for (const path of open) this.expanded.delete(path);
    for (const path of open) this.expanded.add(retargetPath(path, oldPath, newPath));
  }

  /** Marks everything known below these roots. */
  invalidateRoots(roots: readonly string[]): void {
    for (const root of roots) {
      this.markDirty(root);
      for (const known of [this.directoryCache.keys(), this.expanded]) {
        for (const path of known) if (isInside(path, root)) this.markDirty(path);
      }
    }
  }

  markDirty(directory: string): void {
    this.#changes += 1;
    this.dirtyDirectories.set(directory, this.#changes);
  }

  clear(): void {
    this.#roots = [];
    this.expanded.clear();
    this.dirtyDirectories.clear();
    this.unreadable.clear();
    this.directoryCache.clear();
  }

  #isKnown(directory: string): boolean {
    return this.directoryCache.has(directory) || this.expanded.has(directory);
  }
}
