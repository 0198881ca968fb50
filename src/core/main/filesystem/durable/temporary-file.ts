import { randomUUID } from 'node:crypto';
import path from 'node:path';

import { isProcessAlive } from '../../platform/process/process-alive.ts';
import { isNotFound } from '../file-errors.ts';
import { type FileCalls, type FileSteps, settled } from './file-calls.ts';
import { ORPHANED_TEMPORARY_MS, STALE_TEMPORARY_MS } from './limits.ts';

/** Every version of the application and every process that writes uses this name: sweeps find each other's files. */
const TEMPORARY_NAME = /^\.vorn-write-(\d+)-[0-9a-f-]{36}\.tmp$/;

const sweptDirectories = new Set<string>();

export function temporaryPath(directory: string): string {
  return path.join(directory, `.vorn-write-${process.pid}-${randomUUID()}.tmp`);
}

/** Whether a file name is that of a write under way, which listings and watches need not show. */
export function isTemporaryName(name: string): boolean {
  return TEMPORARY_NAME.test(name);
}

/** Removes what crashed writers left in a directory, once per process and directory. Never fails. */
export function* sweepStaleTemporaries(calls: FileCalls, directory: string): FileSteps<void> {
  if (sweptDirectories.has(directory)) return;
  sweptDirectories.add(directory);
  let names: string[];
  try {
    names = yield* settled(calls.names(directory));
  } catch {
    return;
  }
  for (const name of names) {
    const owner = Number(TEMPORARY_NAME.exec(name)?.[1] ?? process.pid);
    if (owner === process.pid) continue;
    const temporary = path.join(directory, name);
    try {
      const status = yield* settled(calls.linkStatus(temporary));
      const restedMs = Date.now() - Number(status.mtimeMs);
      if (status.isFile() && isStaleTemporaryWrite(owner, restedMs)) yield* settled(calls.remove(temporary));
    } catch {
      // Another process swept it first, or it may not be removed; either way it harms nobody.
    }
  }
}

function isStaleTemporaryWrite(owner: number, restedMs: number): boolean {
  return restedMs >= (isProcessAlive(owner) ? STALE_TEMPORARY_MS : ORPHANED_TEMPORARY_MS);
}

/** Removes the temporary of a failed write. One that is already gone is no failure. */
export function* removeTemporaryFile(calls: FileCalls, temporary: string): FileSteps<void> {
  try {
    yield* settled(calls.remove(temporary));
  } catch (error) {
    if (!isNotFound(error)) throw error;
  }
}
