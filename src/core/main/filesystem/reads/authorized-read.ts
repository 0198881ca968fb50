import type { FileHandle } from 'node:fs/promises';

import { assertByteLimit, changedFileError, tooLargeError } from '../file-errors.ts';
import { openAuthorizedReadFileExact } from './authorized-open.ts';
import { readFileHandleChunksBounded } from './bounded-read.ts';
import { type PublicReadStat, isUnchangedFile, publicReadStat, statusOfOpen } from './file-status.ts';
import type { Authorize, ReadControl } from './read-control.ts';

export interface AuthorizedRead<Value> {
  readonly path: string;
  readonly stat: PublicReadStat;
  readonly value: Value;
}

/** Lets a reader work on an authorised regular file and vouches that the file stayed the same meanwhile. */
export async function readAuthorizedFileValue<Value>(
  requestedPath: string,
  authorize: Authorize,
  maxBytes: number,
  control: ReadControl | undefined,
  reader: (handle: FileHandle, size: number) => Promise<Value>,
): Promise<AuthorizedRead<Value>> {
  assertByteLimit(maxBytes);
  control?.assertCurrent();
  const { handle, path, stat } = await openAuthorizedReadFileExact(requestedPath, authorize);
  await using _closing = handle;
  control?.assertCurrent();
  if (stat.size > BigInt(maxBytes)) throw tooLargeError(maxBytes);
  const value = await reader(handle, Number(stat.size));
  const after = statusOfOpen(handle);
  control?.assertCurrent();
  if (!isUnchangedFile(stat, after)) throw changedFileError(requestedPath);
  return { path, stat: publicReadStat(after), value };
}

/** The whole file in one buffer. For decoding or handing on take the chunks, which copy nothing. */
export async function readAuthorizedFileBounded(
  requestedPath: string,
  authorize: Authorize,
  maxBytes: number,
  control?: ReadControl,
): Promise<{ path: string; stat: PublicReadStat; bytes: Buffer }> {
  const { path, stat, chunks } = await readAuthorizedFileChunksBounded(requestedPath, authorize, maxBytes, control);
  return { path, stat, bytes: chunks.length === 1 ? (chunks[0] as Buffer) : Buffer.concat(chunks) };
}

export async function readAuthorizedFileChunksBounded(
  requestedPath: string,
  authorize: Authorize,
  maxBytes: number,
  control?: ReadControl,
): Promise<{ path: string; stat: PublicReadStat; chunks: Buffer[] }> {
  const { path, stat, value } = await readAuthorizedFileValue(requestedPath, authorize, maxBytes, control, (handle) =>
    readFileHandleChunksBounded(handle, maxBytes, control),
  );
  return { path, stat, chunks: value };
}

/** Reads up to a limit of its own, which must not pass the ceiling the file was opened under. */
export type ChunkReader = (limit?: number) => Promise<Buffer[]>;

/** Lets a consumer see the size, reserve memory for it, and only then read no more than that. */
export async function withAuthorizedFileChunks<Value>(
  requestedPath: string,
  authorize: Authorize,
  maxBytes: number,
  control: ReadControl | undefined,
  consumer: (read: ChunkReader, size: number) => Promise<Value>,
): Promise<AuthorizedRead<Value>> {
  return readAuthorizedFileValue(requestedPath, authorize, maxBytes, control, (handle, size) =>
    consumer(async (limit = maxBytes) => {
      if (limit > maxBytes) throw tooLargeError(maxBytes);
      return readFileHandleChunksBounded(handle, limit, control);
    }, size),
  );
}
