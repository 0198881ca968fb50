import type { Dirent } from 'node:fs';
import { opendir, stat } from 'node:fs/promises';
import path from 'node:path';

import type { ReadControl } from '../reads/read-control.ts';
import { DIRECTORY_PAGE_MAX_BYTES, DIRECTORY_PAGE_MAX_ENTRIES, ENTRY_OVERHEAD_BYTES } from './limits.ts';
import { type DirectoryReadTask, isUnreadableDirectory, withListingTask } from './listing-task.ts';

export interface DirectoryPageEntry {
  readonly name: string;
  readonly type: 'directory' | 'file';
  /** In bytes; 0 for a directory. */
  readonly size: number;
  /** In milliseconds; 0 for a directory. */
  readonly mtime: number;
}

export interface DirectoryPage {
  readonly entries: readonly DirectoryPageEntry[];
  /** Pass it for the next page; null on the last one. */
  readonly cursor: string | null;
}

interface NamedEntry {
  readonly name: string;
  readonly isDirectory: boolean;
}

/**
 * One page of a directory in the order of its names, from the cursor on. A directory that is missing or may not be read
 * answers an empty page.
 */
export async function readDirectoryEntriesPage(
  directory: string,
  cursor: string | null,
  control: ReadControl,
): Promise<DirectoryPage> {
  return withListingTask(control, async (task) => {
    const selected = await selectEntries(task, directory, cursor);
    const taken = cutPage(selected);
    const entries: (DirectoryPageEntry | undefined)[] = [];
    await task.forEach(taken, async ({ name, isDirectory }, index) => {
      if (isDirectory) {
        entries[index] = { name, type: 'directory', size: 0, mtime: 0 };
        return;
      }
      const status = await stat(path.join(directory, name)).catch(() => undefined);
      if (status !== undefined) entries[index] = { name, type: 'file', size: status.size, mtime: status.mtimeMs };
    });
    return {
      entries: entries.filter((entry) => entry !== undefined),
      cursor: selected.length > taken.length ? (taken.at(-1)?.name ?? null) : null,
    };
  });
}

/** The page's entries and one more, which tells whether another page follows. */
async function selectEntries(
  task: DirectoryReadTask,
  directory: string,
  cursor: string | null,
): Promise<readonly NamedEntry[]> {
  const selection = new DirectoryPageSelection(DIRECTORY_PAGE_MAX_ENTRIES + 1);
  try {
    for await (const entry of await opendir(directory)) {
      if (isListed(entry) && (cursor === null || entry.name > cursor)) {
        selection.add({ name: entry.name, isDirectory: entry.isDirectory() });
      }
      await task.checkpoint();
    }
  } catch (error) {
    task.check();
    if (isUnreadableDirectory(error)) return [];
    throw error;
  }
  return selection.sorted();
}

function cutPage(selected: readonly NamedEntry[]): readonly NamedEntry[] {
  let bytes = 0;
  const fitting = selected.findIndex(({ name }, index) => {
    bytes += Buffer.byteLength(name) + ENTRY_OVERHEAD_BYTES;
    return index >= DIRECTORY_PAGE_MAX_ENTRIES || bytes > DIRECTORY_PAGE_MAX_BYTES;
  });
  if (fitting === 0) throw new RangeError('directory_page_entry_too_large');
  return fitting < 0 ? selected : selected.slice(0, fitting);
}

function isListed(entry: Dirent): boolean {
  return entry.isDirectory() || entry.isFile();
}

/** Keeps the smallest names of a directory of any size, in a heap with the largest of them on top. */
class DirectoryPageSelection {
  readonly #capacity: number;
  readonly #heap: NamedEntry[] = [];

  constructor(capacity: number) {
    this.#capacity = capacity;
  }

  add(entry: NamedEntry): void {
    const heap = this.#heap;
    if (heap.length < this.#capacity) {
      heap.push(entry);
      this.#rise(heap.length - 1);
    } else if (entry.name < this.#nameAt(0)) {
      heap[0] = entry;
      this.#sink();
    }
  }

  sorted(): readonly NamedEntry[] {
    return this.#heap.toSorted((left, right) => (left.name < right.name ? -1 : 1));
  }

  #rise(from: number): void {
    for (let at = from; at > 0;) {
      const parent = (at - 1) >> 1;
      if (this.#nameAt(parent) >= this.#nameAt(at)) return;
      this.#swap(parent, at);
      at = parent;
    }
  }

  #sink(): void {
    for (let at = 0; ;) {
      const left = 2 * at + 1;
      const child = this.#nameAt(left + 1) > this.#nameAt(left) ? left + 1 : left;
      if (this.#nameAt(child) <= this.#nameAt(at)) return;
      this.#swap(child, at);
      at = child;
    }
  }

  /** Past the end stands the empty name, which is smaller than every other. */
  #nameAt(index: number): string {
    return this.#heap[index]?.name ?? '';
  }

  #swap(left: number, right: number): void {
    const heap = this.#heap;
    [heap[left], heap[right]] = [heap[right] as NamedEntry, heap[left] as NamedEntry];
  }
}
