/*
 * Lists one directory in full as sorted records with name, path, type and size. The names are read
 * in one go, then file sizes are looked up several at a time inside a listing task, which also
 * runs the sort in steps so that a large folder doesn't block other work.
 */
import type { Dirent } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import path from 'node:path';

import type { DirectoryEntry } from '#contracts/shared/files/file-records.ts';
import { stableSortSteps } from '#core/shared/collections/stable-sort.ts';

import type { ReadControl } from '../reads/read-control.ts';
import { isUnreadableDirectory, withListingTask } from './listing-task.ts';

/**
 * Numeric collation puts file2 before file10.
 */
const byName = new Intl.Collator(undefined, { numeric: true });

/** Every directory and regular file of a directory, directories first. One that can't be read answers nothing. */
export async function readDirectoryEntries(directory: string, control: ReadControl): Promise<DirectoryEntry[]> {
  try {
    return await listEntries(directory, control);
  } catch (error) {
    // A caller that is no longer current must get that failure, not an empty list.
    control.assertCurrent();
    if (isUnreadableDirectory(error)) return [];
    throw error;
  }
}

async function listEntries(directory: string, control: ReadControl): Promise<DirectoryEntry[]> {
  return withListingTask(control, async (task) => {
    const found = await readdir(directory, { withFileTypes: true });
    const entries: (DirectoryEntry | undefined)[] = [];
    // Lookups finish in any order; writing by index keeps each result in its own slot.
    await task.forEach(found, async (entry, index) => {
      entries[index] = await entryOf(directory, entry);
    });
    const present = entries.filter((entry) => entry !== undefined);
    return task.run(stableSortSteps(present, compareEntries));
  });
}

async function entryOf(directory: string, entry: Dirent): Promise<DirectoryEntry | undefined> {
  const { name } = entry;
  const entryPath = path.join(directory, name);
  if (entry.isDirectory()) return { name, path: entryPath, type: 'directory', size: 0 };
  // A symbolic link is neither to a Dirent, so links are left out.
  if (!entry.isFile()) return undefined;
  // A file whose status can't be read stays listed, with size 0.
  const status = await stat(entryPath).catch(() => undefined);
  return { name, path: entryPath, type: 'file', size: status?.size ?? 0 };
}

function compareEntries(left: DirectoryEntry, right: DirectoryEntry): number {
  if (left.type !== right.type) return left.type === 'directory' ? -1 : 1;
  return byName.compare(left.name, right.name);
}
