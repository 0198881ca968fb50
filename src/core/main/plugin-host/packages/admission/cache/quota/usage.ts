/** The bytes that packages take on disk. Gates, markers and collected trees come and go meanwhile, and count nothing. */
import type { BigIntStats } from 'node:fs';
import path from 'node:path';

import { isTemporaryName } from '../../../../../filesystem/durable/temporary-file.ts';
import { errorCode } from '../../../../../filesystem/file-errors.ts';
import { PluginPackageCacheCapacityError } from '../contract.ts';
import { PLUGIN_PACKAGE_CACHE_MAX_BYTES, WALK_PAUSE_ENTRIES } from '../limits.ts';
import { isSingleFile } from '../reads/entries.ts';
import { examineIfPresent, listNames } from '../reads/file-steps.ts';
import { type CacheReadProgram, pause } from '../reads/program.ts';
import {
  GATE_NAME,
  isInstalledInventoryName,
  isRetiredPluginName,
  MARKER_NAME,
  QUOTA_LEASE,
  QUOTA_LOCK,
  QUOTA_RECOVERY_LOCK,
  RESERVATION_NAME,
} from '../storage/layout.ts';

/**
 * Reservations are not part of this sum; reservationBytes gives those. An entry that vanishes
 * between the listing and its examination counts 0, and one of an unknown kind fails the whole
 * count, even when it is empty.
 */
export function* cacheUsage(cacheRoot: string, pluginsRoot: string): CacheReadProgram<number> {
  let total = 0;
  for (const name of yield* namesIn(cacheRoot, 'unsafe cache root')) {
    const status = yield* examineIfPresent(path.join(cacheRoot, name));
    if (status?.isDirectory()) total += yield* regularTreeBytes(path.join(cacheRoot, name));
    else if (isInstalledInventoryName(name) || isTemporaryName(name)) total += fileBytes(status);
    else if (isLockName(name)) fileBytes(status);
    else if (status !== undefined) throw new PluginPackageCacheCapacityError('unsafe cache entry');
  }
  // Installed directories don't count: their bytes are in the cache as generations.
  for (const name of yield* namesIn(pluginsRoot, 'unsafe plugins root')) {
    if (isRetiredPluginName(name)) total += yield* regularTreeBytes(path.join(pluginsRoot, name));
  }
  return withinBudget(total);
}

/**
 * Gives up as soon as the running sum passes the budget, without walking the rest. Each call
 * starts from 0, so the sum over several trees is checked by the caller.
 */
export function* regularTreeBytes(directory: string): CacheReadProgram<number> {
  let total = 0;
  const names = yield* namesIn(directory, 'unsafe cache directory');
  for (const [index, name] of names.entries()) {
    // Index 0 counts as well, so a directory with any entry pauses at least once.
    if (index % WALK_PAUSE_ENTRIES === 0) yield* pause();
    const entry = path.join(directory, name);
    const status = yield* examineIfPresent(entry);
    total = withinBudget(total + (status?.isDirectory() ? yield* regularTreeBytes(entry) : fileBytes(status)));
  }
  return total;
}

/**
 * The quota lock and lease lie in the cache root during a quota transaction, so a count made
 * inside one would be refused if their names were missing here.
 */
function isLockName(name: string): boolean {
  return (
    [QUOTA_LOCK, QUOTA_RECOVERY_LOCK, QUOTA_LEASE].includes(name) ||
    [GATE_NAME, MARKER_NAME, RESERVATION_NAME].some((form) => form.test(name))
  );
}

/**
 * A directory that doesn't exist has no names, while something else in its place is refused with
 * the caller's message.
 */
function* namesIn(directory: string, refusal: string): CacheReadProgram<string[]> {
  const status = yield* examineIfPresent(directory);
  if (status === undefined) return [];
  if (!status.isDirectory()) throw new PluginPackageCacheCapacityError(refusal);
  try {
    return yield* listNames(directory);
  } catch (error) {
    // The directory was removed after it had been examined, which is the same as never having
    // found it.
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
}

function fileBytes(status: BigIntStats | undefined): number {
  // A file that is being removed this very moment shows no link at all.
  if (status === undefined || status.nlink === 0n) return 0;
  if (!isSingleFile(status)) throw new PluginPackageCacheCapacityError('unsafe cache entry');
  return Number(status.size);
}

/**
 * A total equal to the budget still passes.
 */
function withinBudget(total: number): number {
  if (total <= PLUGIN_PACKAGE_CACHE_MAX_BYTES) return total;
  throw new PluginPackageCacheCapacityError('profile package cache is over budget');
}
