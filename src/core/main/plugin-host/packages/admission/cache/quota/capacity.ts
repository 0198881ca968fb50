/** Whether a package still fits under the profile's budget and on the volume, and the reservations that follow. */
import path from 'node:path';

import { isByteCount, isPackageDigest } from '../content/digest.ts';
import { PluginPackageCacheCapacityError, type CacheReservation } from '../contract.ts';
import { PLUGIN_PACKAGE_CACHE_FREE_RESERVE_BYTES, PLUGIN_PACKAGE_CACHE_MAX_BYTES } from '../limits.ts';
import { examineIfPresent, exists, freeBytes } from '../reads/file-steps.ts';
import {
  abortable,
  runCacheReadAsync,
  runCacheReadSync,
  undoAndFail,
  type CacheReadProgram,
} from '../reads/program.ts';
import { generationDirectory } from '../storage/layout.ts';
import { createQuotaReservation, reservationBytes, type CreatedReservation } from './reservations.ts';
import { quotaTransaction } from './transaction.ts';
import { cacheUsage } from './usage.ts';

interface Roots {
  readonly cacheRoot: string;
  readonly pluginsRoot: string;
}

export interface CapacityInput extends Roots {
  readonly candidateBytes: number;
  /** The installed version that the candidate replaces, which is kept for a rollback. */
  readonly retiringBytes?: number | undefined;
  /** A verified generation of the candidate exists already. */
  readonly candidateCached?: boolean | undefined;
  /** The candidate lies on the disk already, so only its copy in the cache needs room. */
  readonly stagedOnDisk?: boolean | undefined;
}

export interface BatchReservationInput extends Roots {
  readonly candidates: readonly { readonly digest: string; readonly bytes: number }[];
}

/** Runs inside a quota transaction. */
export function* checkCapacity(input: CapacityInput): CacheReadProgram {
  const { cacheRoot, pluginsRoot, candidateBytes, retiringBytes = 0, candidateCached, stagedOnDisk } = input;
  if (!isByteCount(candidateBytes) || !isByteCount(retiringBytes)) {
    throw new PluginPackageCacheCapacityError('invalid candidate byte count');
  }
  // Reservations count as used, though their bytes may not be written yet. Otherwise two installs
  // could be granted the same room.
  const reserved = yield* reservationBytes(cacheRoot);
  const used = (yield* cacheUsage(cacheRoot, pluginsRoot)) + reserved;
  const nextCache = candidateCached === true ? 0 : candidateBytes;
  // With 500 in use, 30 reserved, a candidate of 100 and 80 retiring, 710 is compared with the
  // budget. A candidate that is cached already adds nothing, which makes it 610.
  if (used + nextCache + retiringBytes > PLUGIN_PACKAGE_CACHE_MAX_BYTES) {
    throw new PluginPackageCacheCapacityError('candidate and retained rollback set exceed 4 GiB');
  }
  // The cache folder may not exist before the first use. Free space is then measured at the
  // nearest existing folder above the plugins, whose path is made absolute so that the climb ends
  // at the root.
  const volume = (yield* exists(cacheRoot)) ? cacheRoot : yield* existingAncestor(path.resolve(pluginsRoot));
  // A candidate of 100 that is neither cached nor staged needs room twice, for its copy in the
  // cache and for its installation. With 30 reserved that makes 230 on top of the fixed reserve,
  // or 130 when it is staged. The retiring bytes count against the budget above but not here.
  const needed = [nextCache, stagedOnDisk === true ? 0 : candidateBytes, reserved];
  const wanted = needed.reduce((sum, bytes) => sum + BigInt(bytes), BigInt(PLUGIN_PACKAGE_CACHE_FREE_RESERVE_BYTES));
  if ((yield* freeBytes(volume)) < wanted) {
    throw new PluginPackageCacheCapacityError('insufficient free space for cache and rollback generation');
  }
}

function* existingAncestor(target: string): CacheReadProgram<string> {
  if (yield* exists(target)) return target;
  // The parent of a root is the root itself, so this is where the climb would otherwise never end.
  if (path.dirname(target) === target) throw new PluginPackageCacheCapacityError('cache volume is unavailable');
  return yield* existingAncestor(path.dirname(target));
}

/** Blocking, for a caller that holds the quota gate. */
export function checkPluginPackageCacheCapacityLocked(input: CapacityInput): void {
  runCacheReadSync(checkCapacity(input));
}

/** Reserves room for the candidate of one install or update. */
export async function reservePluginPackageCache(
  input: CapacityInput & { readonly candidateDigest: string },
): Promise<CacheReservation> {
  const { cacheRoot, candidateDigest, candidateBytes, candidateCached, retiringBytes = 0 } = input;
  function* reserve(): CacheReadProgram<CreatedReservation> {
    yield* checkCapacity(input);
    if (!isPackageDigest(candidateDigest)) throw new PluginPackageCacheCapacityError('invalid reservation digest');
    // A cached candidate reserves no room in the cache, but the version it replaces is still
    // reserved.
    const cacheBytes = candidateCached === true ? 0 : candidateBytes;
    return yield* createQuotaReservation(cacheRoot, candidateDigest, cacheBytes, retiringBytes);
  }
  // The check and the new reservation share one transaction, so no other reservation can come
  // between them and use up the room that was just found.
  return (await runCacheReadAsync(quotaTransaction(cacheRoot, reserve()))).reservation;
}

/** Reserves room for all those candidates that are not in the cache yet, or for none. */
export function* reserveBatch(
  input: BatchReservationInput,
  signal?: AbortSignal,
): CacheReadProgram<CacheReservation[]> {
  const { cacheRoot, pluginsRoot } = input;
  function* reserve(): CacheReadProgram<CacheReservation[]> {
    // Looks again inside the transaction, because a candidate may have been published or removed
    // since the look without the lock.
    const missing = yield* abortable(missingCandidates(input), signal);
    if (missing.length === 0) return [];
    // The candidates are checked as one sum, so a batch that fits only in part fails before any
    // reservation is made.
    const candidateBytes = missing.reduce((sum, { bytes }) => sum + bytes, 0);
    yield* abortable(checkCapacity({ cacheRoot, pluginsRoot, candidateBytes, stagedOnDisk: true }), signal);
    const created: CreatedReservation[] = [];
    try {
      for (const { digest, bytes } of missing) {
        created.push(yield* createQuotaReservation(cacheRoot, digest, bytes, 0, signal));
      }
      // An abort during the last creation must still lead to the catch, which takes the whole
      // batch back.
      signal?.throwIfAborted();
    } catch (error) {
      // The quota lock is still held here, hence the releases that run under it.
      const releases = created.map(({ releaseLocked }) => releaseLocked());
      yield* undoAndFail(error, releases, 'startup quota reservation and cleanup failed');
    }
    return created.map(({ reservation }) => reservation);
  }
  // The usual start finds everything cached, and then takes no lock.
  if ((yield* abortable(missingCandidates(input), signal)).length === 0) return [];
  return yield* quotaTransaction(cacheRoot, reserve(), signal);
}

function* missingCandidates(input: BatchReservationInput): CacheReadProgram<BatchReservationInput['candidates']> {
  const digests = new Set<string>();
  const missing = [];
  for (const candidate of input.candidates) {
    const { digest, bytes } = candidate;
    // Applies to cached candidates as well, so a duplicate or malformed entry fails the whole
    // batch, whatever the cache holds.
    if (digests.has(digest) || !isPackageDigest(digest) || !isByteCount(bytes)) {
      throw new PluginPackageCacheCapacityError('invalid startup cache candidate');
    }
    digests.add(digest);
    // Only asks whether the generation's directory is there; its content isn't checked here.
    if ((yield* examineIfPresent(generationDirectory(input.cacheRoot, digest))) === undefined) missing.push(candidate);
  }
  return missing;
}

export function reservePluginPackageCacheBatch(input: BatchReservationInput): CacheReservation[] {
  return runCacheReadSync(reserveBatch(input));
}

export async function reservePluginPackageCacheBatchAsync(
  input: BatchReservationInput,
  signal?: AbortSignal,
): Promise<CacheReservation[]> {
  const reservations = await runCacheReadAsync(reserveBatch(input, signal));
  // The signal can fire after the last check inside the program. The caller then gets an error and
  // no reservations to release, so they are released here.
  if (signal?.aborted !== true) return reservations;
  const failures: unknown[] = [];
  for (const reservation of reservations) {
    // One failed release is noted and the others still follow.
    await releasePluginPackageCacheReservationAsync(reservation).catch((error: unknown) => failures.push(error));
  }
  // If the cleanup worked, the caller sees the plain abort reason; otherwise that reason comes
  // first in the combined error, before the failed releases.
  if (failures.length === 0) throw signal.reason;
  throw new AggregateError([signal.reason, ...failures], 'startup quota cancellation and cleanup failed');
}

export function releasePluginPackageCacheReservationAsync(reservation: CacheReservation): Promise<void> {
  return reservation.releaseAsync();
}
