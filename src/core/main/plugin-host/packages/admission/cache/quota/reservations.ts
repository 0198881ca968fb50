/** A reservation is a small file that tells every process of bytes that are promised and not yet written. */
import { existsSync } from 'node:fs';
import path from 'node:path';

import { readRegularFileBoundedSync } from '../../../../../filesystem/reads/bounded-read.ts';
import { isProcessAlive } from '../../../../../platform/process/process-alive.ts';
import { isByteCount, isPackageDigest } from '../content/digest.ts';
import {
  PluginPackageCacheCapacityError,
  PluginPackageCacheError,
  type CacheReservation,
  type FileIdentity,
} from '../contract.ts';
import { MAX_RESERVATION_BYTES } from '../limits.ts';
import { isSameIdentity, isSingleFile } from '../reads/entries.ts';
import {
  closeFile,
  createFile,
  examine,
  examineDescriptor,
  examineIfPresent,
  flush,
  listNames,
  removeFile,
  writeRecord,
} from '../reads/file-steps.ts';
import {
  abortable,
  atOnce,
  runCacheReadAsync,
  runCacheReadSync,
  undoAndFail,
  withCleanup,
  type CacheReadProgram,
} from '../reads/program.ts';
import { freshReservationPath, generationDirectory, RESERVATION_NAME } from '../storage/layout.ts';
import { quotaTransaction } from './transaction.ts';

/**
 * The release methods of the reservation open a quota transaction of their own. Inside one that
 * would mean waiting for the lease the caller holds itself, hence the second way out.
 */
export interface CreatedReservation {
  readonly reservation: CacheReservation;
  /** For a caller that is inside a quota transaction already. */
  readonly releaseLocked: () => CacheReadProgram;
}

const CLEANUP_FAILED = 'quota reservation and cleanup failed';

/** Runs inside a quota transaction, after the check of capacity. */
export function* createQuotaReservation(
  root: string,
  digest: string,
  cacheBytes: number,
  retiringBytes: number,
  signal?: AbortSignal,
): CacheReadProgram<CreatedReservation> {
  // Nothing exists yet, so an abort here has nothing to undo.
  signal?.throwIfAborted();
  const file = freshReservationPath(root);
  const descriptor = yield* createFile(file);
  // Stays undefined until the new file has been examined; without it releaseLocked refuses to
  // remove anything.
  let identity: FileIdentity | undefined;
  let released = false;
  let releasing: Promise<void> | undefined;

  function* write(): CacheReadProgram {
    // Comes before the steps that can be aborted, so that the undo can recognise the file as its
    // own even when the record is half written.
    identity = yield* examineDescriptor(descriptor);
    yield* abortable(writeRecord(descriptor, { digest, cacheBytes, retiringBytes }), signal);
    yield* flush(descriptor);
  }
  // Must run while the quota lease is held. A different file under the same name is left alone and
  // reported, and a second run after a successful one does nothing.
  function* releaseLocked(): CacheReadProgram {
    if (released) return;
    if (identity === undefined || !isSameIdentity(yield* examine(file), identity)) {
      throw new PluginPackageCacheCapacityError('quota reservation changed');
    }
    yield* removeFile(file);
    released = true;
  }
  try {
    yield* withCleanup(write(), closeFile(descriptor), CLEANUP_FAILED);
    // An abort that arrived during the flush or the close is noticed here, while the file can
    // still be taken back.
    signal?.throwIfAborted();
  } catch (error) {
    // The caller never receives this reservation, so its file must go, or the bytes would stay
    // promised for as long as this process lives.
    yield* undoAndFail(error, [releaseLocked()], CLEANUP_FAILED);
  }
  const reservation: CacheReservation = Object.freeze({
    digest,
    file,
    release: () => {
      // The flag spares a needless transaction. releaseLocked looks at it again, because another
      // release may have finished while this one waited for the lease.
      if (!released) runCacheReadSync(quotaTransaction(root, releaseLocked()));
    },
    releaseAsync: () => {
      // The file may be gone while its transaction is still ending; a late caller then waits for
      // that end too.
      if (released) return releasing ?? Promise.resolve();
      // Forgotten when it ends, so that one that found the cache busy can be tried again.
      releasing ??= runCacheReadAsync(quotaTransaction(root, releaseLocked())).finally(() => (releasing = undefined));
      return releasing;
    },
  });
  return { reservation, releaseLocked };
}

/** Throws for a file that is no JSON. The members are unchecked. */
export function readReservationRecord(file: string): Record<string, unknown> {
  // Object turns null into an empty object, so a file that holds just null gives undefined
  // members, which the callers' checks refuse, instead of a TypeError.
  return Object(JSON.parse(readRegularFileBoundedSync(file, MAX_RESERVATION_BYTES).toString())) as Record<
    string,
    unknown
  >;
}

/** The cache bytes that were reserved for the generation about to be published; 0 without a reservation. */
export function generationReservedBytes(
  root: string,
  digest: string,
  reservation?: Pick<CacheReservation, 'digest' | 'file'>,
): number {
  if (reservation === undefined) return 0;
  const { file } = reservation;
  // The file must lie directly in the root; one in a subfolder is refused.
  const isInRoot = path.dirname(path.resolve(file)) === path.resolve(root);
  if (reservation.digest !== digest || !isInRoot || !RESERVATION_NAME.test(path.basename(file)) || !existsSync(file)) {
    throw new PluginPackageCacheError('cache reservation changed');
  }
  // The caller's object is only a claim, so the digest is compared once more with what the file
  // says.
  const record = readReservationRecord(file);
  if (record.digest !== digest || !isByteCount(record.cacheBytes)) {
    throw new PluginPackageCacheError('cache reservation does not match generation');
  }
  return record.cacheBytes;
}

/** What living processes have reserved. The reservations of dead ones are removed on the way. */
export function* reservationBytes(root: string): CacheReadProgram<number> {
  if ((yield* examineIfPresent(root)) === undefined) return 0;
  let total = 0;
  for (const name of yield* listNames(root)) {
    if (!name.endsWith('.reserve')) continue;
    const owner = RESERVATION_NAME.exec(name)?.[1];
    // A name with the right ending and the wrong form stops the count, since skipping it could
    // leave promised bytes out of the sum.
    if (owner === undefined) throw new PluginPackageCacheCapacityError('invalid quota reservation');
    const file = path.join(root, name);
    const status = yield* examine(file);
    if (!isSingleFile(status) || status.size > MAX_RESERVATION_BYTES) {
      throw new PluginPackageCacheCapacityError('unsafe quota reservation');
    }
    // A longer number would be rounded, and the question of life would go to another process.
    if (!Number.isSafeInteger(Number(owner))) throw new PluginPackageCacheCapacityError('invalid reservation owner');
    if (!isProcessAlive(Number(owner))) {
      // Happens before the record is read, so a process that died while writing leaves nothing
      // that could fail the count.
      yield* removeFile(file);
      continue;
    }
    const { digest, cacheBytes, retiringBytes } = yield* atOnce(() => readReservationRecord(file));
    // The digest has to be checked before a path is made from it below.
    if (!isPackageDigest(digest) || !isByteCount(cacheBytes) || !isByteCount(retiringBytes)) {
      throw new PluginPackageCacheCapacityError('invalid quota reservation');
    }
    // Once the generation's directory exists, cacheUsage counts its bytes, and adding them here
    // would count them twice. A record of 50 cache bytes and 10 retiring bytes gives 60 before
    // publication and 10 after it, until it is released.
    const isPublished = (yield* examineIfPresent(generationDirectory(root, digest))) !== undefined;
    total += retiringBytes + (isPublished ? 0 : cacheBytes);
  }
  return total;
}
