/*
 * Reads the source files of a transfer in order, in bounded chunks, for as long as each stays as
 * it was when it was opened. A lease keeps its descriptor, position and running hash in a closure
 * and compares a stamp of the file around its reads. Sealing needs the position to have reached
 * the end. The sources of a binding are opened together or not at all.
 */
import { createHash } from 'node:crypto';
import { type BigIntStats, closeSync, fstatSync, lstatSync, openSync, readSync } from 'node:fs';
import { SAFE_READ_FLAGS } from '../../../../filesystem/reads/authorized-open.ts';
import type { TransferSeal, TransferSlot } from '../contract.ts';
import { PluginTransferError, transferFault } from '../errors.ts';
import { TRANSFER_CHUNK_MAX_BYTES } from '../limits.ts';

export interface TransferSourceLease {
  /** The size when it was opened. */
  readonly bytes: number;
  /** Nothing at the end. Throws "transfer_source_changed" when the file is no longer the one that was opened. */
  read(credit: number): Uint8Array;
  /** Throws until the whole file has been read. */
  seal(): TransferSeal;
  verify(): boolean;
  close(): void;
}

/** Differs after every write to the file. */
function stampOf({ dev, ino, size, mtimeNs, ctimeNs }: BigIntStats): string {
  return [dev, ino, size, mtimeNs, ctimeNs].join('/');
}

function openTransferSource(hostPath: string): TransferSourceLease {
  const descriptor = openSync(hostPath, SAFE_READ_FLAGS);
  const digestSoFar = createHash('sha256');
  let position = 0;
  let isClosed = false;
  // Taken from the descriptor and not from the path, so it describes the very file that will be
  // read. The bigint form keeps the times in nanoseconds.
  const status = fstatSync(descriptor, { bigint: true });
  const bytes = Number(status.size);
  const stamp = stampOf(status);
  // Directories and devices are refused here. The caller has no lease yet, so the descriptor must
  // be closed on the spot.
  if (!status.isFile() || !Number.isSafeInteger(bytes)) {
    closeSync(descriptor);
    throw transferFault('transfer_source_unknown');
  }
  const isUnchanged = (): boolean => !isClosed && stampOf(fstatSync(descriptor, { bigint: true })) === stamp;
  return {
    bytes,
    read(credit) {
      if (!Number.isSafeInteger(credit) || credit < 1) throw transferFault('transfer_credit_invalid');
      if (!isUnchanged()) throw transferFault('transfer_source_changed');
      // A file of 5 bytes answers a credit of 9 with 5 bytes, and the next credit with an empty
      // chunk. `allocUnsafe` doesn't clear its memory, but the loop below fills the whole chunk or
      // throws.
      const chunk = Buffer.allocUnsafe(Math.min(credit, TRANSFER_CHUNK_MAX_BYTES, bytes - position));
      for (let filled = 0; filled < chunk.length;) {
        const count = readSync(descriptor, chunk, filled, chunk.length - filled, position + filled);
        // The file ended before its opening size, so it has been cut short.
        if (count === 0) throw transferFault('transfer_source_changed');
        filled += count;
      }
      // Checked again because a write may have come between the first check and the read. Hash and
      // position move only after this.
      if (!isUnchanged()) throw transferFault('transfer_source_changed');
      digestSoFar.update(chunk);
      position += chunk.length;
      return chunk;
    },
    seal() {
      if (position !== bytes) throw transferFault('transfer_source_unread');
      if (!isUnchanged()) throw transferFault('transfer_source_changed');
      return Object.freeze({ bytes, digest: `sha256:${digestSoFar.copy().digest('hex')}` });
    },
    // Looks at the path as well: a file that was moved away or replaced still reads well through
    // the descriptor, but its path no longer leads to it.
    verify() {
      try {
        return isUnchanged() && stampOf(lstatSync(hostPath, { bigint: true })) === stamp;
      } catch {
        return false;
      }
    },
    close() {
      if (isClosed) return;
      isClosed = true;
      closeSync(descriptor);
    },
  };
}

/** By field. Nothing stays open when one of them can't be had. */
export function openBoundTransferSources(
  slots: readonly TransferSlot[],
  maxBytes?: number,
): ReadonlyMap<string, TransferSourceLease> {
  const leases = new Map<string, TransferSourceLease>();
  try {
    for (const { direction, field, hostPath } of slots) {
      if (direction !== 'read') continue;
      const lease = openTransferSource(hostPath);
      // Kept before the size check, so that the `catch` closes this lease too when it is over the
      // maximum.
      leases.set(field, lease);
      if (maxBytes !== undefined && lease.bytes > maxBytes) {
        throw new PluginTransferError('sizeLimit', 'the source exceeds its declared maximum');
      }
    }
    return leases;
  } catch (cause) {
    for (const lease of leases.values()) lease.close();
    // The size refusal passes as it is. Anything else, such as a failed open, becomes
    // "sourceUnknown".
    if (cause instanceof PluginTransferError) throw cause;
    throw new PluginTransferError('sourceUnknown', 'that source is not a regular file', { cause });
  }
}
