/** Every decision that adds bytes to the cache is taken while no other process of the profile takes one. */
import { closeSync, rmSync, unlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';

import { isHeldHere, tryTakeLease, type HeldLease } from '../../../../../filesystem/durable/lease-file.ts';
import { PluginPackageCacheCapacityError, type FileIdentity } from '../contract.ts';
import { isSameIdentity } from '../reads/entries.ts';
import { createExclusively, makeDirectory, statusIfPresent, statusOfDescriptor } from '../reads/file-steps.ts';
import {
  abortable,
  atOnce,
  runCacheReadAsync,
  runCacheReadSync,
  waitForLock,
  withCleanup,
  type CacheReadProgram,
} from '../reads/program.ts';
import { isGateBusy } from '../storage/generation-gate.ts';
import { nonce, QUOTA_LEASE, QUOTA_LOCK, QUOTA_RECOVERY_LOCK } from '../storage/layout.ts';

const QUOTA_BUSY = 'quota gate owner is live';

/**
 * Runs the work under a file lease, which dies with its process. The lock file beside it only names the owner. The
 * signal ends the wait and the start; the work looks at it by itself, since it may have something to give back.
 */
export function* quotaTransaction<Value>(
  root: string,
  work: CacheReadProgram<Value>,
  signal?: AbortSignal,
): CacheReadProgram<Value> {
  const lease = yield* abortable(takeQuotaLease(root), signal);
  const lock = path.join(root, QUOTA_LOCK);
  let identity: FileIdentity | undefined;
  function* locked(): CacheReadProgram<Value> {
    yield* atOnce(() => {
      recover(root);
      const descriptor = createExclusively(lock);
      try {
        identity = statusOfDescriptor(descriptor);
        writeFileSync(descriptor, JSON.stringify({ pid: process.pid, nonce: nonce() }));
      } finally {
        closeSync(descriptor);
      }
    });
    signal?.throwIfAborted();
    return yield* work;
  }
  const unlock = (): void => {
    try {
      const named = statusIfPresent(lock);
      if (identity !== undefined && named !== undefined && isSameIdentity(named, identity)) unlinkSync(lock);
    } finally {
      lease.release();
    }
  };
  return yield* withCleanup(locked(), atOnce(unlock), 'quota transaction and cleanup failed');
}

function* takeQuotaLease(root: string): CacheReadProgram<HeldLease> {
  yield* makeDirectory(root);
  const file = path.resolve(root, QUOTA_LEASE);
  const since = performance.now();
  for (;;) {
    const lease = yield* atOnce(() => tryTakeLease(file));
    if (lease !== undefined) return lease;
    if (!(yield* waitForLock(since, !isHeldHere(file)))) throw new PluginPackageCacheCapacityError(QUOTA_BUSY);
  }
}

/** Whatever lock is found under the lease was abandoned, whichever process it names. */
function recover(root: string): void {
  for (const name of [QUOTA_LOCK, QUOTA_RECOVERY_LOCK]) rmSync(path.join(root, name), { force: true });
}

/** Runs a function inside a quota transaction, blocking. */
export function withPluginPackageQuotaGate<Value>(root: string, work: () => Value): Value {
  return runCacheReadSync(quotaTransaction(root, atOnce(work)));
}

/** Whether an operation failed only because somebody else held a gate or the quota lock, and may be tried again. */
export function isPackageCacheBusy(error: unknown): boolean {
  return isGateBusy(error) || (error instanceof PluginPackageCacheCapacityError && error.message === QUOTA_BUSY);
}

/** For a caller that can wait, around a blocking operation of the cache: tries it again while the cache is busy. */
export function retryWhilePackageCacheBusy<Value>(operation: () => Value, signal?: AbortSignal): Promise<Value> {
  function* retry(): CacheReadProgram<Value> {
    const since = performance.now();
    for (;;) {
      try {
        return yield* atOnce(operation);
      } catch (error) {
        if (!isPackageCacheBusy(error) || !(yield* waitForLock(since))) throw error;
      }
    }
  }
  return runCacheReadAsync(abortable(retry(), signal));
}
