import { chmodSync, lstatSync, mkdirSync } from 'node:fs';

import { PRIVATE_DIRECTORY_MODE } from './durable/limits.ts';
import { fileError } from './file-errors.ts';

/**
 * Makes sure of a directory that only this user can read, and answers its path. Another user of the machine may have
 * planted a link or a directory under a well-known name: that fails.
 */
export function preparePrivateDirectory(directory: string): string {
  mkdirSync(directory, { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
  const status = lstatSync(directory);
  const userId = process.getuid?.();
  if (!status.isDirectory() || (userId !== undefined && status.uid !== userId)) {
    throw fileError('EPERM', `The directory belongs to somebody else: ${directory}`);
  }
  if ((status.mode & 0o077) !== 0 && process.platform !== 'win32') chmodSync(directory, PRIVATE_DIRECTORY_MODE);
  return directory;
}
