import { type BigIntStats, constants, lstatSync } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';

import { isSameFsPath } from '../../platform/paths/comparable-path.ts';
import { changedFileError, notRegularFileError } from '../file-errors.ts';
import { type PublicReadStat, isSameObject, publicReadStat, statusOfOpen } from './file-status.ts';
import type { Authorize } from './read-control.ts';

/**
 * Without a final link, where the platform has that flag; and without waiting, since opening a named pipe would
 * otherwise hold its thread until somebody writes.
 */
export const SAFE_READ_FLAGS = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

export interface OpenedFile<Status> {
  readonly handle: FileHandle;
  /** The authorised path, on which every later step works. */
  readonly path: string;
  readonly stat: Status;
}

/** Opens a regular file that the caller may read, and proves that the path still names what was opened. */
export async function openAuthorizedReadFileExact(
  requestedPath: string,
  authorize: Authorize,
): Promise<OpenedFile<BigIntStats>> {
  const checked = authorize(requestedPath);
  const handle = await open(checked, SAFE_READ_FLAGS);
  try {
    const stat = statusOfOpen(handle);
    if (!stat.isFile()) throw notRegularFileError(requestedPath);
    const rechecked = authorize(checked);
    if (!isSameFsPath(rechecked, checked)) throw changedFileError(requestedPath);
    const named = lstatSync(rechecked, { bigint: true });
    if (named.isSymbolicLink() || !isSameObject(named, stat)) throw changedFileError(requestedPath);
    return { handle, path: rechecked, stat };
  } catch (error) {
    await closeQuietly(handle);
    throw error;
  }
}

/** {@link openAuthorizedReadFileExact} with the plain status record. */
export async function openAuthorizedReadFile(
  requestedPath: string,
  authorize: Authorize,
): Promise<OpenedFile<PublicReadStat>> {
  const { handle, path, stat } = await openAuthorizedReadFileExact(requestedPath, authorize);
  return { handle, path, stat: publicReadStat(stat) };
}

/** Closes a handle whose work already failed: the first failure is the one to tell. */
export async function closeQuietly(handle: FileHandle): Promise<void> {
  await handle.close().catch(() => {});
}
