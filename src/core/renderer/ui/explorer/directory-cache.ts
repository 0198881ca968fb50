import { relativeWithin } from '#core/shared/files/path-relation.ts';
import type { TreeEntry } from './contract.ts';

/**
 * The listings of folders, the least lately used first. Over its capacity it forgets listings of closed folders, and
 * open ones only when there is no other.
 */
export class TreeDirectoryCache {
  readonly #capacity: number;
  readonly #expanded: ReadonlySet<string>;
  readonly #dirty: Pick<Set<string>, 'delete'>;
  readonly #listings = new Map<string, readonly TreeEntry[]>();

  constructor(capacity: number, expanded: ReadonlySet<string>, dirty: Pick<Set<string>, 'delete'>) {
    this.#capacity = Math.max(1, capacity);
    this.#expanded = expanded;
    this.#dirty = dirty;
  }

  get(directory: string): readonly TreeEntry[] | undefined {
    return this.#listings.get(directory);
  }

  has(directory: string): boolean {
    return this.#listings.has(directory);
  }

  keys(): MapIterator<string> {
    return this.#listings.keys();
  }

  /** Counts as a use. */
  touch(directory: string): void {
    const entries = this.#listings.get(directory);
    if (!entries) return;
    this.#listings.delete(directory);
    this.#listings.set(directory, entries);
  }

  delete(directory: string): void {
    this.#listings.delete(directory);
    if (!this.#expanded.has(directory)) this.#dirty.delete(directory);
  }

  clear(): void {
    this.#listings.clear();
  }

  /** Takes in a fresh listing, and forgets what lay in folders that are gone from it. */
  *updateSteps(directory: string, entries: readonly TreeEntry[]): Generator<void, void, void> {
    const before = this.#listings.get(directory) ?? [];
    this.#listings.delete(directory);
    this.#listings.set(directory, entries);
    const gone = new Set<string>();
    for (const { type, name } of before) {
      if (type === 'directory') gone.add(name);
    }
    for (const { type, name } of entries) {
      if (type === 'directory') gone.delete(name);
    }
    if (gone.size > 0) {
      for (const cached of this.#listings.keys()) {
        const [child = ''] = relativeWithin(directory, cached)?.split('/', 1) ?? [];
        if (gone.has(child)) this.delete(cached);
        yield;
      }
    }
    yield* this.#evictSteps();
  }

  /** Forgets a folder and everything below it. */
  *pruneSubtreeSteps(directory: string): Generator<void, void, void> {
    for (const cached of this.#listings.keys()) {
      if (relativeWithin(directory, cached) !== null) this.delete(cached);
      yield;
    }
  }

  *#evictSteps(): Generator<void, void, void> {
    for (const mayGo of [(directory: string) => !this.#expanded.has(directory), () => true]) {
      for (const directory of this.#listings.keys()) {
        if (this.#listings.size <= this.#capacity) return;
        if (mayGo(directory)) this.delete(directory);
        yield;
      }
    }
  }
}
