/** Writes a sealed private tree, and removes one. */
import {
  type BigIntStats,
  chmodSync,
  closeSync,
  constants,
  fchmodSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  rmdirSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import { chmod, readdir, rmdir, unlink } from 'node:fs/promises';
import path from 'node:path';

import { PRIVATE_DIRECTORY_MODE } from '../../../../../filesystem/durable/limits.ts';
import { totalBytes } from '../content/digest.ts';
import {
  PluginPackageCacheError,
  type ArtifactHashes,
  type CacheLimits,
  type FileIdentity,
  type PackageRow,
} from '../contract.ts';
import { PLUGIN_ARCHIVE_LIMITS } from '../limits.ts';
import { identityOf, isPrivateFile, isSameIdentity } from '../reads/entries.ts';
import { createExclusively, flushDirectory, NO_FOLLOW, statusOf, statusOfDescriptor } from '../reads/file-steps.ts';
import { runCacheReadSync } from '../reads/program.ts';
import { inspectTree, inventoryDirectories } from '../reads/tree-walk.ts';
import { SEALED_DIRECTORY_MODE, SEALED_FILE_MODE } from './layout.ts';

/** On Windows a file is made empty, and gets its bytes only once the tree's access lists are set. */
export interface StagedPlaceholder {
  /**
   * Taken when the file was made. Before the bytes are written, the file found under the name must
   * still have it.
   */
  readonly created: FileIdentity;
  readonly bytes: Buffer;
}

export function fsyncDirectory(directory: string): void {
  runCacheReadSync(flushDirectory(directory));
}

/** Flushes the files, then flushes and seals the directories, the deepest first. */
export function createTree(
  staging: string,
  rows: readonly PackageRow[],
  asPlaceholders: boolean,
): Map<string, StagedPlaceholder> {
  const placeholders = new Map<string, StagedPlaceholder>();
  const directories = [...inventoryDirectories(new Map(rows.map((row) => [row.relative, ''])))];
  for (const directory of directories) {
    // The directories stay writable until all files exist, since a sealed one would refuse new
    // entries.
    mkdirSync(path.join(staging, directory), { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
  }
  for (const { relative, bytes } of rows) {
    const descriptor = createExclusively(path.join(staging, relative));
    try {
      // The identity comes from the open descriptor, not from the name, so it is that of the file
      // just made.
      if (asPlaceholders) placeholders.set(relative, { created: identityOf(statusOfDescriptor(descriptor)), bytes });
      else fillAndSeal(descriptor, bytes);
    } finally {
      closeSync(descriptor);
    }
  }
  // After all writes, so that the first flush takes the others' changes of the file system with it.
  if (!asPlaceholders) for (const { relative } of rows) flushFile(path.join(staging, relative));
  // A child's path is longer than its parent's, so sorting by length puts "a/b" (3) before "a"
  // (1).
  for (const directory of directories.toSorted((a, b) => b.length - a.length)) {
    fsyncDirectory(path.join(staging, directory));
    // On POSIX systems this mode forbids adding or removing names, but a file already there can
    // still be opened for writing. Placeholders can therefore be filled after this.
    chmodSync(path.join(staging, directory), SEALED_DIRECTORY_MODE);
  }
  return placeholders;
}

/**
 * The mode is set through the descriptor that wrote the bytes, so no other file that took the name
 * could be sealed instead.
 */
function fillAndSeal(descriptor: number, bytes: Buffer): void {
  writeFileSync(descriptor, bytes);
  fchmodSync(descriptor, SEALED_FILE_MODE);
}

/**
 * The file is already sealed, so it is opened for reading only.
 */
function flushFile(file: string): void {
  const descriptor = openSync(file, constants.O_RDONLY | NO_FOLLOW);
  try {
    fsyncSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
}

/** Fills the placeholders of a staging directory and verifies it. */
export function verifyStagedTree(
  staging: string,
  artifacts: ArtifactHashes,
  limits: CacheLimits,
  placeholders: ReadonlyMap<string, StagedPlaceholder>,
): void {
  // Only the counts are compared here. An entry whose name has no placeholder is refused when it
  // is to be filled.
  if (placeholders.size !== artifacts.size) throw new PluginPackageCacheError('stage inventory size changed');
  // Checked before the first byte is written, so a package that is too large leaves its
  // placeholders empty.
  if (totalBytes([...placeholders.values()]) > PLUGIN_ARCHIVE_LIMITS.maxUncompressedBytes) {
    throw new PluginPackageCacheError('package byte budget exceeded');
  }
  inspectTree(staging, artifacts, true, limits, {
    fillPlaceholder: (relative, status) =>
      openStagedDescriptor(path.join(staging, relative), status, placeholders.get(relative)),
  });
}

/**
 * Checks the file twice: by the status the walk saw under its name, then by the opened descriptor,
 * which catches a file swapped in between. On success the descriptor is returned open and the
 * caller must close it; on failure it is closed here.
 */
function openStagedDescriptor(file: string, named: BigIntStats, placeholder: StagedPlaceholder | undefined): number {
  if (placeholder === undefined || !isStillEmpty(named, placeholder)) {
    throw new PluginPackageCacheError('empty stage entry changed before write');
  }
  const descriptor = openSync(file, constants.O_RDWR | NO_FOLLOW);
  try {
    if (!isStillEmpty(statusOfDescriptor(descriptor), placeholder)) {
      throw new PluginPackageCacheError('empty stage descriptor changed before write');
    }
    fillAndSeal(descriptor, placeholder.bytes);
    // `createTree` flushes no placeholders, so their bytes are flushed here.
    fsyncSync(descriptor);
    return descriptor;
  } catch (error) {
    closeSync(descriptor);
    throw error;
  }
}

/**
 * The size is a bigint, so it must be compared with 0n; a plain 0 would never be strictly equal.
 */
function isStillEmpty(status: BigIntStats, placeholder: StagedPlaceholder): boolean {
  return isPrivateFile(status) && status.size === 0n && isSameIdentity(status, placeholder.created);
}

/** Removes a tree although its directories are sealed, which `rm` can do only for root. Links are never followed. */
export function removePrivateTree(directory: string): void {
  // Must precede the chmod, which would follow a link and change the mode of its target.
  if (!statusOf(directory).isDirectory()) throw new PluginPackageCacheError('cleanup target is not a directory');
  // Entries can't be unlinked from a sealed directory. The files need no such change, as on POSIX
  // systems removal depends on the directory's mode.
  chmodSync(directory, PRIVATE_DIRECTORY_MODE);
  for (const name of readdirSync(directory)) removeEntry(path.join(directory, name));
  rmdirSync(directory);
}

/** The same without holding up the host, for a tree that only this process knows. */
export async function removePrivateTreeAsync(directory: string): Promise<void> {
  await chmod(directory, PRIVATE_DIRECTORY_MODE);
  // The entry types describe the links themselves, so a link to a directory is unlinked and not
  // entered.
  for (const entry of await readdir(directory, { withFileTypes: true })) {
    const target = path.join(directory, entry.name);
    await (entry.isDirectory() ? removePrivateTreeAsync(target) : unlink(target));
  }
  await rmdir(directory);
}

/**
 * Together with `removePrivateTree` this walks the tree depth first, so each directory is empty by
 * the time it is removed.
 */
export function removeEntry(target: string): void {
  if (statusOf(target).isDirectory()) removePrivateTree(target);
  else unlinkSync(target);
}
