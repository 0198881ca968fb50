/*
 * Reads spooled copies back into memory, either a range or a whole record. Both go through one
 * fill loop that treats an early end of file as an error, so a caller never gets a buffer that is
 * partly zeros. A whole read goes chunk by chunk under the transfer budget, and also checks that
 * the file hasn't grown and, for a borrowed record, that its digest still matches.
 */
import { createHash } from 'node:crypto';
import { open, type FileHandle } from 'node:fs/promises';
import { checkControl } from '../../../filesystem/reads/read-control.ts';
import { underBudget, type PluginTransferBufferBudget } from '../buffer-budget.ts';
import type { CallControl, PluginResourceRecord } from '../contract.ts';
import { SPOOL_CHUNK_BYTES } from '../limits.ts';
import { digestOf } from './writer.ts';

/** Fills the buffer from a position, and fails where the file ends before. */
export async function fillFrom(file: FileHandle, buffer: Uint8Array, position: number): Promise<void> {
  // A single read may return fewer bytes than asked for. If 100 are wanted and 60 arrive, the next
  // round asks for 40 at position + 60.
  for (let done = 0; done < buffer.length;) {
    const { bytesRead } = await file.read(buffer, done, buffer.length - done, position + done);
    if (bytesRead === 0) throw new Error('The spooled copy is shorter than its record');
    done += bytesRead;
  }
}

/** No descriptor is held between two reads. */
export async function readSpooledRange(spooled: string, position: number, bytes: number): Promise<Buffer> {
  await using file = await open(spooled, 'r');
  const buffer = Buffer.alloc(bytes);
  await fillFrom(file, buffer, position);
  return buffer;
}

export async function readSpooledResource(
  record: PluginResourceRecord,
  buffers: PluginTransferBufferBudget | undefined,
  control: CallControl | undefined,
): Promise<Buffer> {
  checkControl(control);
  await using file = await open(record.spooled, 'r');
  const bytes = Buffer.alloc(record.bytes);
  // Only borrowed content is hashed again. For other records `hash` is falsy, and the two checks
  // that use it are skipped.
  const hash = record.borrowed && createHash('sha256');
  for (let offset = 0; offset < bytes.length; offset += SPOOL_CHUNK_BYTES) {
    // A view into the result, not a copy, and subarray cuts the last one off at the end of the
    // buffer.
    const chunk = bytes.subarray(offset, offset + SPOOL_CHUNK_BYTES);
    await underBudget(buffers?.acquire(record.pluginId, chunk.length, control?.signal), async () => {
      checkControl(control);
      await fillFrom(file, chunk, offset);
    });
    hash?.update(chunk);
  }
  // Asks for one byte just past the recorded size. Getting it means that the file is longer than
  // its record.
  if ((await file.read(Buffer.alloc(1), 0, 1, bytes.length)).bytesRead > 0)
    throw new Error('The spooled copy has grown');
  if (hash && digestOf(hash) !== record.digest) throw new Error('The task content no longer matches its digest');
  checkControl(control);
  return bytes;
}
