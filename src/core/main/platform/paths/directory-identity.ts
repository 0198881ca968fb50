import { lstat, realpath, stat } from 'node:fs/promises';
import path from 'node:path';

import { portablePathIssue } from '#contracts/shared/files/portable-path.ts';

import { isInsideFsPath, isSameFsPath } from './comparable-path.ts';

/** A directory as it was met: its real path and the file-system object behind it. */
export interface DirectoryIdentity {
  readonly path: string;
  readonly dev: bigint;
  readonly ino: bigint;
}

/** The errors a caller wants for a root that is gone, an entry outside it, and an entry behind a link. */
export interface DirectoryErrors {
  unavailable(): Error;
  outside(): Error;
  linked(): Error;
}

/** Remembers which directory stands at an absolute path, so that later uses notice when it was exchanged. */
export async function captureDirectoryIdentity(root: string, errors: DirectoryErrors): Promise<DirectoryIdentity> {
  if (!path.isAbsolute(root)) throw errors.unavailable();
  const realRoot = await realpath(root);
  const status = await stat(realRoot, { bigint: true });
  if (!status.isDirectory()) throw errors.unavailable();
  return { path: realRoot, dev: status.dev, ino: status.ino };
}

/** The real path of an entry of a captured directory, reached without passing any link. */
export async function directoryEntryPath(
  identity: DirectoryIdentity,
  relativePath: string,
  errors: DirectoryErrors,
): Promise<string> {
  if (portablePathIssue(relativePath) !== null) throw errors.outside();
  let current = identity.path;
  for (const component of relativePath.split('/')) {
    current = path.join(current, component);
    const status = await lstat(current);
    if (status.isSymbolicLink()) throw errors.linked();
  }
  const realEntry = await realpath(current);
  if (!isInsideFsPath(realEntry, identity.path)) throw errors.outside();
  await checkDirectoryIdentity(identity, errors);
  return realEntry;
}

/** Fails with the caller's `unavailable` error when another directory, or none, stands at the captured path. */
export async function checkDirectoryIdentity(identity: DirectoryIdentity, errors: DirectoryErrors): Promise<void> {
  const present = await captureDirectoryIdentity(identity.path, errors).catch(() => undefined);
  const unchanged =
    present !== undefined &&
    isSameFsPath(present.path, identity.path) &&
    present.dev === identity.dev &&
    present.ino === identity.ino;
  if (!unchanged) throw errors.unavailable();
}
