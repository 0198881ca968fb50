import type { Dirent } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import path from 'node:path';

import type { DirectoryEntry } from '#contracts/shared/files/file-records.ts';
import { stableSortSteps } from '#core/shared/collections/stable-sort.ts';

import { isTemporaryName } from '../durable/temporary-file.ts';
import type { ReadControl } from '../reads/read-control.ts';
import { isUnreadableDirectory, withListingTask } from './listing-task.ts';

const byName = new Intl.Collator(undefined, { numeric: true });

/** Every directory and regular file of a directory, directories first. One that can't be read answers nothing. */
export async function readDirectoryEntries(directory: string, control: ReadControl): Promise<DirectoryEntry[]> {
  try {
    return await listEntries(directory, control, false);
  } catch (error) {
    control.assertCurrent();
    if (isUnreadableDirectory(error)) return [];
    throw error;
  }
}

/**
 * What a person sees of a folder: links appear as what they lead to, and unfinished writes don't appear. A folder that
 * can't be read fails, so that it never looks empty.
 */
export async function readVisibleEntries(directory: string, control: ReadControl): Promise<DirectoryEntry[]> {
  return listEntries(directory, control, true);
}

async function listEntries(directory: string, control: ReadControl, forPerson: boolean): Promise<DirectoryEntry[]> {
  return withListingTask(control, async (task) => {
    const found = await readdir(directory, { withFileTypes: true });
    const entries: (DirectoryEntry | undefined)[] = [];
    await task.forEach(found, async (entry, index) => {
      if (forPerson && isTemporaryName(entry.name)) return;
      entries[index] = await entryOf(directory, entry, forPerson);
    });
    const present = entries.filter((entry) => entry !== undefined);
    return task.run(stableSortSteps(present, compareEntries));
  });
}

async function entryOf(directory: string, entry: Dirent, forPerson: boolean): Promise<DirectoryEntry | undefined> {
  const { name } = entry;
  const entryPath = path.join(directory, name);
  const directoryEntry: DirectoryEntry = { name, path: entryPath, type: 'directory', size: 0 };
  if (entry.isDirectory()) return directoryEntry;
  const isLink = forPerson && entry.isSymbolicLink();
  if (!entry.isFile() && !isLink) return undefined;
  const status = await stat(entryPath).catch(() => undefined);
  if (isLink && status?.isDirectory() === true) return directoryEntry;
  return { name, path: entryPath, type: 'file', size: status?.size ?? 0 };
}

function compareEntries(left: DirectoryEntry, right: DirectoryEntry): number {
  if (left.type !== right.type) return left.type === 'directory' ? -1 : 1;
  return byName.compare(left.name, right.name);
}
