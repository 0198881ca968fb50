import type { Dirent } from 'node:fs';
import { opendir, stat } from 'node:fs/promises';
import path from 'node:path';

import { writeDirectoryListing } from '#contracts/shared/files/directory-listing.ts';
import { BulkText } from '#contracts/shared/shell/index.ts';

import { isTemporaryName } from '../durable/temporary-file.ts';
import type { ReadControl } from '../reads/read-control.ts';
import { DIRECTORY_READ_ENTRIES, LISTING_PIECE_UNITS } from './limits.ts';
import { withListingTask } from './listing-task.ts';

/**
 * What a person sees of a folder, in no order: links appear as what they lead to, and unfinished writes don't appear. A
 * folder that can't be read fails, so that it never looks empty.
 */
export async function readVisibleEntries(directory: string, control: ReadControl): Promise<BulkText> {
  return withListingTask(control, async (task) => {
    const folders: string[] = [];
    const files: string[] = [];
    const links: Dirent[] = [];
    // The names alone: a look at each of a hundred thousand files would take seconds.
    for await (const entries of entryBatches(directory)) {
      for (const entry of entries) {
        if (entry.isDirectory()) folders.push(entry.name);
        else if (entry.isSymbolicLink()) links.push(entry);
        else if (entry.isFile() && !isTemporaryName(entry.name)) files.push(entry.name);
      }
      await task.checkpoint();
    }
    await task.forEach(links, async ({ name }) => {
      const target = await stat(path.join(directory, name)).catch(() => undefined);
      (target?.isDirectory() === true ? folders : files).push(name);
    });
    const pieces: Uint8Array[] = [];
    for (const piece of writeDirectoryListing(folders, files, LISTING_PIECE_UNITS)) {
      pieces.push(Buffer.from(piece, 'utf8'));
      await task.checkpoint();
    }
    return new BulkText(pieces);
  });
}

/** A directory's entries as the disk gives them. Only the first of a batch is waited for: the others came with it. */
async function* entryBatches(directory: string): AsyncGenerator<readonly Dirent[], void> {
  const handle = await opendir(directory, { bufferSize: DIRECTORY_READ_ENTRIES });
  try {
    for (let entry = await handle.read(); entry; entry = await handle.read()) {
      const batch = [];
      for (; entry; entry = batch.length < DIRECTORY_READ_ENTRIES ? handle.readSync() : null) batch.push(entry);
      yield batch;
    }
  } finally {
    await handle.close();
  }
}
