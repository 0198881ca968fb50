import { closeSync, linkSync, openSync, renameSync, unlinkSync } from 'node:fs';

import { isSameFsPath } from '../../platform/paths/comparable-path.ts';
import { changedFileError, errorCode } from '../file-errors.ts';
import type { Authorize } from '../reads/read-control.ts';
import { type FileCalls, type FileSteps, settled } from './file-calls.ts';
import { MAX_SYNC_RENAME_WAIT_MS, WINDOWS_RENAME_RETRIES, WINDOWS_RENAME_RETRIES_SYNC } from './limits.ts';

/** The last checks of a write and how it takes its place. */
export interface PublicationChecks {
  readonly authorize?: Authorize | undefined;
  /** Runs just before the file takes its place; it throws to abandon the write. */
  readonly beforePublish?: (() => void) | undefined;
  /** Awaited before each attempt; nothing else runs in this process between its end and the rename. */
  readonly verifyPublish?: (() => Promise<void>) | undefined;
  /** Publish only where no file exists. */
  readonly noClobber?: boolean | undefined;
}

/** Moves a finished temporary to its target, trying again while another program holds the target open. */
export function* renameWithRetry(
  calls: FileCalls,
  temporary: string,
  target: string,
  checks: PublicationChecks,
): FileSteps<void> {
  const { authorize, beforePublish, verifyPublish, noClobber } = checks;
  if (verifyPublish === undefined) beforePublish?.();
  for (let attempt = 0; ; attempt += 1) {
    if (attempt > 0 && authorize !== undefined && !isSameFsPath(authorize(target), target)) {
      throw changedFileError(target);
    }
    if (verifyPublish !== undefined) {
      yield* settled(verifyPublish());
      beforePublish?.();
    }
    try {
      if (noClobber === true) publishNoClobber(temporary, target);
      else if (verifyPublish !== undefined) renameSync(temporary, target);
      else yield* settled(calls.rename(temporary, target));
      return;
    } catch (error) {
      if (attempt >= WINDOWS_RENAME_RETRIES || !isTransientRenameError(error)) throw error;
    }
    yield* settled(calls.wait(retryDelay(attempt)));
  }
}

/** The same for a caller that can't wait: fewer attempts, a bounded pause in all, and no renewed authorisation. */
export function* renameWithRetryNow(
  calls: FileCalls,
  temporary: string,
  target: string,
  checks: PublicationChecks,
): FileSteps<void> {
  checks.beforePublish?.();
  let remainingMs = MAX_SYNC_RENAME_WAIT_MS;
  for (let attempt = 0; ; attempt += 1) {
    try {
      if (checks.noClobber === true) publishNoClobber(temporary, target);
      else yield* settled(calls.rename(temporary, target));
      return;
    } catch (error) {
      const pauseMs = Math.min(retryDelay(attempt), remainingMs);
      if (attempt >= WINDOWS_RENAME_RETRIES_SYNC || pauseMs <= 0 || !isTransientRenameError(error)) throw error;
      remainingMs -= pauseMs;
      yield* settled(calls.wait(pauseMs));
    }
  }
}

/** Gives a file a further name, which fails where one exists, then drops the first one. */
export function publishNoClobber(temporary: string, target: string): void {
  try {
    linkSync(temporary, target);
  } catch (error) {
    if (!['EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS'].includes(errorCode(error) ?? '')) throw error;
    claimWithoutLinks(temporary, target);
    return;
  }
  unlinkSync(temporary);
}

/** Memory cards and some network drives have no links: an empty file of our own claims the name there. */
function claimWithoutLinks(temporary: string, target: string): void {
  closeSync(openSync(target, 'wx'));
  try {
    renameSync(temporary, target);
  } catch (error) {
    unlinkSync(target);
    throw error;
  }
}

function isTransientRenameError(error: unknown): boolean {
  return process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(errorCode(error) ?? '');
}

function retryDelay(attempt: number): number {
  return Math.min(10 * 2 ** attempt, 200);
}
