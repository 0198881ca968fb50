import path from 'node:path';

import { fileError, isNotFound } from '../file-errors.ts';
import { type FileCalls, type FileSteps, settled } from './file-calls.ts';
import { MAX_SYMLINK_DEPTH } from './limits.ts';

/**
 * Follows the links at a path's last component to the place where a file is or would be created. Links among the
 * parents are the business of the caller's `authorize`.
 */
export function* resolveWriteTarget(calls: FileCalls, requestedPath: string): FileSteps<string> {
  const seen = new Set<string>();
  let current = path.resolve(requestedPath);
  for (let depth = 0; depth <= MAX_SYMLINK_DEPTH; depth += 1) {
    try {
      const status = yield* settled(calls.linkStatus(current));
      if (!status.isSymbolicLink()) return current;
    } catch (error) {
      if (isNotFound(error)) return current;
      throw error;
    }
    if (seen.has(current)) throw fileError('ELOOP', `Symbolic link cycle while writing ${requestedPath}`);
    seen.add(current);
    current = path.resolve(path.dirname(current), yield* settled(calls.readLink(current)));
  }
  throw fileError('ELOOP', `Too many symbolic links while writing ${requestedPath}`);
}
