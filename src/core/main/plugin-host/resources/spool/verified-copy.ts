/*
 * Takes a snapshot of an open source file into the spool and proves that the file held still
 * meanwhile. The first pass hashes and copies, the second only hashes, and the two digests must be
 * equal. Before, between and after the passes the source is checked again by its handle, its
 * authorization and its name. Any failure after the destination was created removes it again.
 */
import { createHash } from 'node:crypto';
import { lstatSync, type BigIntStats } from 'node:fs';
import { open, type FileHandle } from 'node:fs/promises';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { closeQuietly, type OpenedFile } from '../../../filesystem/reads/authorized-open.ts';
import { isUnchangedFile, statusOfOpen } from '../../../filesystem/reads/file-status.ts';
import { checkControl, type Authorize } from '../../../filesystem/reads/read-control.ts';
import { isSameFsPath } from '../../../platform/paths/comparable-path.ts';
import { underBudget } from '../buffer-budget.ts';
import type { CallControl, Release } from '../contract.ts';
import { PluginResourceError } from '../errors.ts';
import { SPOOL_CHUNK_BYTES } from '../limits.ts';
import { removeQuietly } from './directories.ts';
import { digestOf, generatedSpoolError, SPOOL_FILE_MODE } from './writer.ts';

/**
 * The status holds bigints, so sizes and times are compared without rounding.
 */
type VerifiedSource = OpenedFile<BigIntStats>;
type ByteBudget = (bytes: number) => Promise<Release>;

function sourceChanged(): PluginResourceError {
  return new PluginResourceError('resource_source_changed', 'the file changed while its snapshot was taken');
}

/** Copies a file exactly as it was, or not at all: it is read twice, and both readings must agree. */
export async function copyVerifiedResourceSnapshot(
  source: VerifiedSource,
  destination: string,
  authorize: Authorize,
  budget: ByteBudget | undefined,
  control: CallControl | undefined,
): Promise<{ bytes: number; digest: string }> {
  const verify = (): void => {
    checkControl(control);
    verifySource(source, authorize);
  };
  let copy: FileHandle | undefined;
  try {
    verify();
    // Opening with `wx` fails if the destination exists. `copy` then stays undefined, and the
    // cleanup below leaves alone a file that was not created here.
    copy = await open(destination, 'wx', SPOOL_FILE_MODE);
    const digest = await hashPass(source, budget, control, copy);
    // The second reading needs nothing of the copy, so it runs while the disk takes that.
    const flushed = copy.sync();
    try {
      // The flush may fail while the second pass is still running, before anyone awaits it. This
      // empty handler keeps that from becoming an unhandled rejection; the error itself still
      // surfaces at the await in the finally block.
      flushed.catch(() => {});
      verify();
      if ((await hashPass(source, budget, control)) !== digest) throw sourceChanged();
    } finally {
      // Awaited on failure too, so the handle is not closed under a flush that is still running.
      await flushed;
    }
    await copy.close();
    verify();
    return { bytes: Number(source.stat.size), digest };
  } catch (error) {
    if (copy) {
      await closeQuietly(copy);
      removeQuietly(destination);
    }
    throw errorCode(error) === 'ENOSPC' ? generatedSpoolError(error) : error;
  }
}

function verifySource({ handle, path, stat }: VerifiedSource, authorize: Authorize): void {
  // The handle shows whether the opened file was altered, and authorizing again shows whether the
  // path still leads to the same place.
  if (!isUnchangedFile(stat, statusOfOpen(handle)) || !isSameFsPath(authorize(path), path)) throw sourceChanged();
  // The handle would stay valid if the path were renamed away or replaced, so the name is looked
  // up separately, without following a link.
  const named = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  if (!named || named.isSymbolicLink() || !isUnchangedFile(stat, named)) throw sourceChanged();
}

async function hashPass(
  { handle, stat }: VerifiedSource,
  budget: ByteBudget | undefined,
  control: CallControl | undefined,
  copy?: FileHandle,
): Promise<string> {
  const size = Number(stat.size);
  const hash = createHash('sha256');
  // At least one byte, because the probe after the loop needs room for one even when the file is
  // empty.
  const buffer = Buffer.allocUnsafe(Math.max(1, Math.min(size, SPOOL_CHUNK_BYTES)));
  for (let offset = 0; offset < size;) {
    checkControl(control);
    const wanted = Math.min(buffer.length, size - offset);
    offset += await underBudget(budget?.(wanted), async () => {
      const { bytesRead } = await handle.read(buffer, 0, wanted, offset);
      if (bytesRead === 0) throw sourceChanged();
      const chunk = buffer.subarray(0, bytesRead);
      // The write is started before hashing and awaited after it, so the two can overlap. It must
      // be finished before the next round, which reads into the same buffer.
      const written = copy && writeAt(copy, chunk, offset);
      hash.update(chunk);
      await written;
      return bytesRead;
    });
  }
  // A byte at the position `size` means that the file has grown since its status was taken.
  if ((await handle.read(buffer, 0, 1, size)).bytesRead > 0) throw sourceChanged();
  return digestOf(hash);
}

async function writeAt(copy: FileHandle, chunk: Uint8Array, offset: number): Promise<void> {
  // A write may take only part of the chunk, so the loop goes on from there. Taking nothing at all
  // counts as a full volume, or the loop would never end.
  for (let done = 0; done < chunk.length;) {
    const { bytesWritten } = await copy.write(chunk, done, chunk.length - done, offset + done);
    if (bytesWritten === 0)
      throw new PluginResourceError('spool_volume_reserve', 'the snapshot spool cannot accept more bytes');
    done += bytesWritten;
  }
}
