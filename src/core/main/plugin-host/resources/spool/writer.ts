/*
 * Writes a generated resource synchronously to a new file whose size is fixed beforehand, hashing
 * as it goes. Chunks must arrive in order and may not exceed that size, and sealing demands
 * exactly that size and the announced digest. Errors are thrown as short codes in the message,
 * which a table then turns into the refusals that plugins see. Other spool code shares the digest
 * format, the file mode and this translation.
 */
import { createHash, type Hash } from 'node:crypto';
import { closeSync, fsyncSync, openSync, writeSync } from 'node:fs';
import { isPluginContractDigest } from '#contracts/plugin-api/services/requirement.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { PluginResourceError } from '../errors.ts';

/**
 * Readable and writable for the owner alone.
 */
export const SPOOL_FILE_MODE = 0o600;

export interface PluginGeneratedResourceWriter {
  readonly written: number;
  /** Chunks come as 0, 1, 2… Each is on its way to the disk when this returns, so its buffer may be used again. */
  append(sequence: number, chunk: Uint8Array): void;
  seal(digest: string): string;
  /** Leaves the file where it is. */
  close(): void;
}

export function digestOf(hash: Hash): string {
  return `sha256:${hash.digest('hex')}`;
}

/** Its failures are plain errors: `generatedSpoolError` makes refusals of them. */
export function openPluginGeneratedResourceWriter(path: string, expectedBytes: number): PluginGeneratedResourceWriter {
  if (!Number.isSafeInteger(expectedBytes) || expectedBytes < 0) throw new Error('spool_bytes_malformed');
  // `wx` creates the file or fails, so an existing one is never overwritten.
  const descriptor = openSync(path, 'wx', SPOOL_FILE_MODE);
  const hash = createHash('sha256');
  let written = 0;
  let nextSequence = 0;
  let isClosed = false;
  let isSealed = false;
  return {
    get written() {
      return written;
    },
    append(sequence, chunk) {
      // A repeated or skipped chunk is refused. After chunks 0 and 1 only 2 is accepted.
      if (isClosed || isSealed || sequence !== nextSequence) throw new Error('spool_reservation_spent');
      if (!(chunk instanceof Uint8Array) || chunk.length === 0) throw new Error('spool_bytes_malformed');
      // Checked before anything is written: with 10 bytes expected and 6 written, a chunk of 5
      // would make 11 and is refused whole.
      if (written + chunk.length > expectedBytes) throw new Error('spool_seal_mismatch');
      for (let done = 0; done < chunk.length;) {
        const taken = writeSync(descriptor, chunk, done, chunk.length - done, written + done);
        if (taken === 0) throw new Error('spool_volume_reserve');
        done += taken;
      }
      // Hash, count and sequence move on only after the whole chunk is written, so they describe
      // complete chunks.
      hash.update(chunk);
      written += chunk.length;
      nextSequence += 1;
    },
    seal(digest) {
      if (isClosed || isSealed || !isPluginContractDigest(digest)) throw new Error('spool_digest_malformed');
      // More than expected can't have been written, so testing for less is enough. The digest is
      // taken from a copy of the hash, because a Hash can't be used again once it is finalized.
      if (written < expectedBytes || digestOf(hash.copy()) !== digest) throw new Error('spool_seal_mismatch');
      fsyncSync(descriptor);
      isSealed = true;
      return digest;
    },
    close() {
      if (isClosed) return;
      // Set before the descriptor is closed, so a failing close isn't tried again on a number that
      // may by then belong to another file.
      isClosed = true;
      closeSync(descriptor);
    },
  };
}

const NO_ROOM = ['spool_volume_reserve', 'the snapshot volume has no free room'] as const;
const UNWRITABLE = ['resource_unwritable', 'the snapshot spool could not be written'] as const;

/**
 * Keyed by system error codes as well as by the writer's own messages. What isn't listed, such as
 * `spool_seal_mismatch`, gets the fallback of `generatedSpoolError`.
 */
const REFUSALS = new Map<string, readonly [code: string, message: string]>([
  ['ENOSPC', NO_ROOM],
  ['spool_volume_reserve', NO_ROOM],
  ['spool_digest_malformed', ['spool_digest_malformed', 'the snapshot digest was refused']],
  ['spool_reservation_expired', ['spool_reservation_expired', 'the snapshot reservation expired']],
  ['spool_reservation_spent', ['spool_reservation_spent', 'the snapshot reservation was spent']],
  ['spool_bytes_malformed', ['spool_bytes_malformed', 'the snapshot bytes were refused']],
  ['spool_owner_closed', ['resource_unknown', 'the snapshot owner was closed']],
  ['EACCES', UNWRITABLE],
  ['EPERM', UNWRITABLE],
  ['EROFS', UNWRITABLE],
]);

export function generatedSpoolError(error: unknown): PluginResourceError {
  if (error instanceof PluginResourceError) return error;
  // A system error is looked up by its code, a plain one by its message. ENOSPC from a write thus
  // ends up as `spool_volume_reserve`.
  const raised = errorCode(error) ?? (error instanceof Error ? error.message : '');
  const [code, message] = REFUSALS.get(raised) ?? ['spool_seal_mismatch', 'the snapshot could not be sealed'];
  return new PluginResourceError(code, message, { cause: error });
}

/**
 * Comes out as `resource_unknown`, so a caller can't tell a closed owner from a ticket that never
 * existed.
 */
export function ownerClosed(): PluginResourceError {
  return generatedSpoolError(new Error('spool_owner_closed'));
}
