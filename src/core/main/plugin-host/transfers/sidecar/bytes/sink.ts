/*
 * Writes one download into a staging file, hashing as it goes, and seals it once the declared
 * length and digest match what was written. The descriptor, the hash and the total live in the
 * closure of one sink. Calls run from `write` through `seal` to `close`, and a sealed or closed
 * sink takes no more bytes.
 */
import { createHash } from 'node:crypto';
import { closeSync, constants, fsyncSync, openSync, writeSync } from 'node:fs';
import { isPluginContractDigest } from '#contracts/plugin-api/services/requirement.ts';
import { errorCode } from '../../../../filesystem/file-errors.ts';
import type { TransferSeal } from '../contract.ts';
import { transferFault } from '../errors.ts';
import { TRANSFER_CHUNK_MAX_BYTES } from '../limits.ts';

/** Windows has no flag for the last one. */
const NEW_FILE = constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | (constants.O_NOFOLLOW ?? 0);
/**
 * Typed as unknown so that `includes` takes whatever `errorCode` answers.
 */
const NO_SPACE: readonly unknown[] = ['ENOSPC', 'EDQUOT', 'EFBIG'];

export interface TransferSink {
  /** Answers all bytes so far. */
  write(chunk: Uint8Array): number;
  seal(bytes: number, digest: string): TransferSeal;
  verifiedSeal(): TransferSeal | undefined;
  /** Leaves the file, which the settlement moves or removes. */
  close(): void;
}

/**
 * Gives a full disk, a spent quota and a file that is too big one common code. Other errors pass
 * unchanged.
 */
function whileThereIsSpace<Answer>(work: () => Answer): Answer {
  try {
    return work();
  } catch (error) {
    if (NO_SPACE.includes(errorCode(error))) throw transferFault('transfer_disk_space', { cause: error });
    throw error;
  }
}

/** A new private file that only becomes valid with the length and the digest that its writer has declared. */
export function openPluginTransferSink(stagingPath: string, maxBytes = Number.MAX_SAFE_INTEGER): TransferSink {
  if (!Number.isSafeInteger(maxBytes) || maxBytes < 1) throw transferFault('transfer_size_limit');
  // With O_EXCL an existing file makes this throw, so nothing is ever overwritten. Only the owner
  // may read or write the new one.
  const descriptor = openSync(stagingPath, NEW_FILE, 0o600);
  const digestSoFar = createHash('sha256');
  let total = 0;
  let sealed: TransferSeal | undefined;
  let isClosed = false;
  return {
    write(chunk) {
      if (isClosed || sealed) throw transferFault('transfer_sink_closed');
      if (!(chunk instanceof Uint8Array) || chunk.length === 0 || chunk.length > TRANSFER_CHUNK_MAX_BYTES) {
        throw transferFault('transfer_credit_invalid');
      }
      // Checked before the write: with a maximum of 10 and 8 bytes so far, a chunk of 3 is refused
      // and none of it reaches the file.
      if (total + chunk.length > maxBytes) throw transferFault('transfer_size_limit');
      whileThereIsSpace(() => {
        for (let written = 0; written < chunk.length;) {
          // One call may write less than it was given, so the loop goes on from `written`.
          const count = writeSync(descriptor, chunk, written, chunk.length - written);
          // Without this a call that writes nothing would repeat forever.
          if (count === 0) throw transferFault('transfer_disk_space');
          written += count;
        }
      });
      digestSoFar.update(chunk);
      total += chunk.length;
      return total;
    },
    seal(bytes, digest) {
      if (isClosed || sealed || !Number.isSafeInteger(bytes) || bytes < 0 || !isPluginContractDigest(digest)) {
        throw transferFault('transfer_seal_invalid');
      }
      // `digest` ends a hash for good, so it is taken from a copy.
      if (bytes !== total || digest !== `sha256:${digestSoFar.copy().digest('hex')}`) {
        throw transferFault('transfer_digest_mismatch');
      }
      // The flush comes before `sealed` is set, so `verifiedSeal` never answers for bytes that
      // could not be flushed.
      whileThereIsSpace(() => fsyncSync(descriptor));
      return (sealed = Object.freeze({ bytes, digest }));
    },
    verifiedSeal: () => sealed,
    close() {
      // A descriptor number may be given out again after closing, so a second close could hit
      // another file.
      if (isClosed) return;
      isClosed = true;
      closeSync(descriptor);
    },
  };
}
