import { createHash } from 'node:crypto';
import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';

import { assertByteLimit, notRegularFileError, tooLargeError } from '../file-errors.ts';
import { SAFE_READ_FLAGS } from './authorized-open.ts';
import { statusOfOpen } from './file-status.ts';
import { FIRST_READ_BYTES, READ_CHUNK_BYTES } from './limits.ts';
import { type ReadControl, checkControl } from './read-control.ts';

/** The file's bytes from its start as a list of buffers, for callers that decode or hand them on. */
export async function readFileHandleChunksBounded(
  handle: FileHandle,
  maxBytes: number,
  control?: ReadControl,
): Promise<Buffer[]> {
  assertByteLimit(maxBytes);
  checkControl(control);
  const size = Number(statusOfOpen(handle).size);
  if (size > maxBytes) throw tooLargeError(maxBytes);
  const chunks: Buffer[] = [];
  let total = 0;
  for (;;) {
    const buffer = Buffer.allocUnsafe(Math.min(READ_CHUNK_BYTES, maxBytes - total + 1, Math.max(size - total, 0) + 1));
    let filled = 0;
    while (filled < buffer.length) {
      checkControl(control);
      const { bytesRead } = await handle.read(buffer, filled, buffer.length - filled, total + filled);
      checkControl(control);
      if (bytesRead === 0) break;
      filled += bytesRead;
    }
    total += filled;
    if (total > maxBytes) throw tooLargeError(maxBytes);
    if (filled > 0) chunks.push(buffer.subarray(0, filled));
    if (filled < buffer.length) return chunks;
  }
}

/**
 * The file's bytes from its start, one read at a time. Only the last `lasting` pieces stay as they are: their memory
 * serves again, since fresh memory is what makes long files slow.
 */
export async function* boundedReadChunks(
  handle: FileHandle,
  maxBytes: number,
  control?: ReadControl,
  lasting = Infinity,
): AsyncGenerator<Buffer, void, void> {
  assertByteLimit(maxBytes);
  let buffer = Buffer.allocUnsafe(Math.min(FIRST_READ_BYTES, maxBytes + 1));
  const used: (typeof buffer)[] = [];
  let total = 0;
  while (total <= maxBytes) {
    const wanted = Math.min(buffer.length, maxBytes - total + 1);
    control?.assertCurrent();
    const { bytesRead } = await handle.read(buffer, 0, wanted, total);
    control?.assertCurrent();
    if (bytesRead === 0) return;
    total += bytesRead;
    if (total > maxBytes) throw tooLargeError(maxBytes);
    yield buffer.subarray(0, bytesRead);
    if (buffer.length === READ_CHUNK_BYTES && lasting < Infinity) used.push(buffer);
    // A short read was the last one but for the empty one that proves it.
    const next = bytesRead < wanted ? 1 : Math.min(buffer.length * 2, READ_CHUNK_BYTES);
    buffer = (used.length >= lasting ? used.shift() : undefined) ?? Buffer.allocUnsafe(next);
  }
}

/** The beginning of a file that may grow while it is read. */
export async function* firstBytes(chunks: AsyncIterable<Buffer>, bytes: number): AsyncGenerator<Buffer, void, void> {
  let left = bytes;
  for await (const chunk of chunks) {
    yield chunk.subarray(0, left);
    left -= chunk.length;
    if (left <= 0) return;
  }
}

/** The SHA-256 of the file's bytes in lower-case hexadecimal digits: its content revision. */
export async function hashFileHandleBounded(
  handle: FileHandle,
  maxBytes: number,
  control?: ReadControl,
): Promise<string> {
  assertByteLimit(maxBytes);
  control?.assertCurrent();
  const size = Number(statusOfOpen(handle).size);
  if (size > maxBytes) throw tooLargeError(maxBytes);
  const hash = createHash('sha256');
  for await (const chunk of boundedReadChunks(handle, maxBytes, control, 1)) hash.update(chunk);
  control?.assertCurrent();
  return hash.digest('hex');
}

/**
 * Reads a whole file in one turn. Only for small files whose path the host itself chose: journals, documents, indexes.
 */
export function readRegularFileBoundedSync(filePath: string, maxBytes: number): Buffer {
  assertByteLimit(maxBytes);
  const descriptor = openSync(filePath, SAFE_READ_FLAGS);
  try {
    const status = fstatSync(descriptor);
    if (!status.isFile()) throw notRegularFileError(filePath);
    if (status.size > maxBytes) throw tooLargeError(maxBytes);
    const chunks: Buffer[] = [];
    let total = 0;
    let expected = status.size;
    while (total <= maxBytes) {
      const buffer = Buffer.allocUnsafe(Math.min(Math.max(expected, 0) + 1, maxBytes - total + 1));
      const bytesRead = readSync(descriptor, buffer, 0, buffer.length, total);
      if (bytesRead === 0) break;
      chunks.push(buffer.subarray(0, bytesRead));
      total += bytesRead;
      expected -= bytesRead;
    }
    if (total > maxBytes) throw tooLargeError(maxBytes);
    return chunks.length === 1 ? (chunks[0] as Buffer) : Buffer.concat(chunks, total);
  } finally {
    closeSync(descriptor);
  }
}
