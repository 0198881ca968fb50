/*
 * Serves status queries, recursive listings, batch reads and binary reads and writes, for a window
 * or for a plugin in it. Each path passes the access policy through an `Authorize` made for the
 * actor, and the actor is checked again once the disk has answered, so a caller that has gone gets
 * an error and no result. Batches and listings turn the trouble of a single file into an error
 * record or an omission, where the other methods reject. Binary content travels chunk by chunk:
 * `eachBinaryChunk` feeds both binary reads, and `base64Bytes` feeds the write.
 */
import type { Stats } from 'node:fs';
import { opendir, stat } from 'node:fs/promises';
import path from 'node:path';

import type { LongText } from '#contracts/shared/channels/long-text.ts';
import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import type { FileStatus } from '#contracts/shared/files/file-records.ts';
import { MAX_BINARY_FILE_BYTES } from '#contracts/shared/files/limits.ts';
import { BulkText } from '#contracts/shared/shell/index.ts';
import { failureText } from '#core/shared/text/failure-text.ts';

import type { FileAccess } from '../access/file-access.ts';
import { foundString, readDecodedFile } from '../codec/read-text.ts';
import { fileTooLargeError } from '../displayable-error.ts';
import { atomicWriteTextFile } from '../durable/atomic-write.ts';
import { errorCode } from '../file-errors.ts';
import { openAuthorizedReadFile } from '../reads/authorized-open.ts';
import { readAuthorizedFileValue } from '../reads/authorized-read.ts';
import { boundedReadChunks } from '../reads/bounded-read.ts';
import { type Authorize, type ReadControl, checkControl } from '../reads/read-control.ts';
import { undecodedEntry } from '../undecoded-names.ts';
import { type PathFileActor, assertPathFileCurrent, authorizeFor, beforePluginFileWrite, controlOf } from './actor.ts';
import { Base64Writer, base64Bytes, base64Length } from './base64.ts';
import {
  MAX_BATCH_BYTES,
  MAX_BATCH_FILE_BYTES,
  MAX_BATCH_PATHS,
  MAX_EXTENSION_FILTERS,
  MAX_LISTED_FILES,
} from './bulk-limits.ts';
import { assertUnprotected } from './write-protection.ts';

export interface ListedFile {
  /** The canonical path. */
  readonly path: string;
  readonly mtime: number;
  readonly size: number;
}

/** One file of a batch, under the path as it was asked for. */
export type BatchRead =
  | { readonly path: string; readonly content: string }
  | { readonly path: string; readonly error: string };

/** File effects over many or binary files, for windows and for plugins. */
export interface BulkFileEffects {
  /** Null where there is nothing. */
  stat(actor: PathFileActor, target: string): Promise<FileStatus | null>;
  /** The files below a folder, without hidden ones and links; of the given endings, if any. */
  statDir(actor: PathFileActor, target: string, extensions?: readonly string[]): Promise<ListedFile[]>;
  /**
   * Answers in the order asked, with one record for each path that is left after the cut at
   * `MAX_BATCH_PATHS`.
   */
  readFiles(actor: PathFileActor, paths: readonly string[]): Promise<BatchRead[]>;
  writeBinary(actor: PathFileActor, target: string, base64: LongText): Promise<void>;
  readBinary(actor: PathFileActor, target: string): Promise<string>;
  readBytes(actor: PathFileActor, target: string): Promise<Uint8Array>;
}

export function createBulkFileEffects(
  access: FileAccess,
  onDispatchedEffect: (pluginId: string) => void = () => {},
): BulkFileEffects {
  return {
    async stat(actor, target) {
      const authorize = authorizeFor(access, actor, 'read');
      const allowed = authorize(target);
      try {
        const status = await stat(allowed);
        // The path or the caller's rights may have changed while the disk answered; if the policy
        // refuses now, the status is dropped.
        authorize(target);
        return fileStatusOf(status);
      } catch (error) {
        assertPathFileCurrent(actor);
        // A name that isn't valid text fails with "ENOENT" too, as its string doesn't match the
        // bytes on disk. Such an entry does exist, so its error is kept.
        if (errorCode(error) === 'ENOENT' && !undecodedEntry(allowed)) return null;
        throw error;
      }
    },

    async statDir(actor, target, extensions = []) {
      const authorize = authorizeFor(access, actor, 'read');
      // Lowered once here, since `hasEnding` lowers only the file's name.
      const endings = extensions.slice(0, MAX_EXTENSION_FILTERS).map((ending) => ending.toLowerCase());
      const files: ListedFile[] = [];
      // The whole recursion fills this one array, so its length can serve as the limit for all
      // folders together. A top folder that can't be opened gives an empty list.
      await collectFiles(access, actor, authorize(target), endings, files);
      authorize(target);
      return files;
    },

    async readFiles(actor, paths) {
      assertPathFileCurrent(actor);
      if (!Array.isArray(paths)) throw new TypeError('paths must be an array');
      const asked = paths.slice(0, MAX_BATCH_PATHS) as string[];
      access.assertAll(asked, 'read', actor.pluginId);
      const authorize = authorizeFor(access, actor, 'read');
      const batch: BatchRead[] = [];
      // Files are read one after another because the limit of each depends on what the earlier
      // ones used: after a file of 3 MiB, 125 of the 128 MiB are left.
      let left = MAX_BATCH_BYTES;
      for (const requested of asked) {
        assertPathFileCurrent(actor);
        const { read, size } = await readOneOfBatch(requested, authorize, controlOf(actor), left, 'utf8');
        left -= size;
        batch.push(read);
      }
      assertPathFileCurrent(actor);
      return batch;
    },

    async writeBinary(actor, target, base64) {
      assertPathFileCurrent(actor);
      if (typeof base64 !== 'string' && !(base64 instanceof BulkText)) throw new TypeError('base64 must be a string');
      const length = typeof base64 === 'string' ? base64.length : base64.byteLength;
      // Compared in encoded length, before anything is decoded: 10 bytes make 16 characters. Line
      // breaks in the text count as well.
      if (length > base64Length(MAX_BINARY_FILE_BYTES)) throw fileTooLargeError(MAX_BINARY_FILE_BYTES);
      const authorize = beforePluginFileWrite(actor, onDispatchedEffect, authorizeFor(access, actor, 'write'));
      // For a plugin this first allowed call also reports the effect; later calls of the same
      // `authorize` during the write don't report it again.
      assertUnprotected(authorize(target), target);
      await atomicWriteTextFile(target, base64Bytes(base64), {
        authorize,
        beforePublish: () => assertPathFileCurrent(actor),
      });
      assertPathFileCurrent(actor);
    },

    async readBinary(actor, target) {
      const writer = new Base64Writer();
      // The writer carries the one or two bytes that don't fill a group of three over to the next
      // chunk, so no padding lands in the middle of the text.
      await eachBinaryChunk(access, actor, target, (chunk) => writer.add(chunk));
      return writer.finish();
    },

    async readBytes(actor, target) {
      const chunks: Uint8Array[] = [];
      await eachBinaryChunk(access, actor, target, (chunk) => chunks.push(chunk));
      return Buffer.concat(chunks);
    },
  };
}

/**
 * Inode numbers are unique only within a device, so the identity joins both, such as `16:42`. An
 * inode of 0 tells no files apart and gives null.
 */
export function fileStatusOf(status: Stats): FileStatus {
  return {
    mtime: status.mtimeMs,
    size: status.size,
    directory: status.isDirectory(),
    identity: status.ino === 0 ? null : `${status.dev}:${status.ino}`,
  };
}

async function collectFiles(
  access: FileAccess,
  actor: PathFileActor,
  directory: string,
  endings: readonly string[],
  files: ListedFile[],
): Promise<void> {
  const authorize = authorizeFor(access, actor, 'read');
  try {
    for await (const entry of await opendir(authorize(directory))) {
      assertPathFileCurrent(actor);
      // A full list ends this folder, then its parent at the next entry, and so on upwards: the
      // listing is cut short without an error.
      if (files.length >= MAX_LISTED_FILES) return;
      if (entry.name.startsWith('.')) continue;
      const entryPath = path.join(directory, entry.name);
      // A link is neither a directory nor a file to `entry`, so the walk can't run in circles
      // through one.
      if (entry.isDirectory()) await collectFiles(access, actor, entryPath, endings, files);
      else if (entry.isFile() && hasEnding(entry.name, endings)) await collectFile(entryPath);
    }
  } catch {
    // A folder that can't be read is left out; a caller that is gone is not.
    assertPathFileCurrent(actor);
  }

  async function collectFile(file: string): Promise<void> {
    try {
      const { handle, path: opened, stat: status } = await openAuthorizedReadFile(file, authorize);
      await handle.close();
      files.push({ path: opened, mtime: status.mtimeMs, size: status.size });
    } catch {
      assertPathFileCurrent(actor);
    }
  }
}

/**
 * Compares text only, so an ending of `md` without its dot would match `readmd` too. `endings`
 * must be in lower case.
 */
function hasEnding(name: string, endings: readonly string[]): boolean {
  const lowerCase = name.toLowerCase();
  return endings.length === 0 || endings.some((ending) => lowerCase.endsWith(ending));
}

/** Reads a file within the bytes that a batch has left, in the encoding that it seems to have unless one is given. */
export async function readOneOfBatch(
  requested: string,
  authorize: Authorize,
  control: ReadControl,
  left: number,
  encoding?: FileEncoding,
): Promise<{ read: BatchRead; size: number }> {
  // Once nothing is left, further files aren't opened but still get their record.
  if (left <= 0) return { read: { path: requested, error: 'batch-overflow' }, size: 0 };
  const limit = Math.min(MAX_BATCH_FILE_BYTES, left);
  let size = 0;
  try {
    const { handle, stat: status } = await openAuthorizedReadFile(requested, authorize);
    await using opened = handle;
    // A file that is under this cap but over `left` passes here and fails on `limit` during the
    // read.
    if (status.size > MAX_BATCH_FILE_BYTES) return { read: { path: requested, error: 'too-large' }, size };
    const found = await readDecodedFile(opened, limit, control, encoding);
    // Set before decoding, so that chunks already read are charged to the batch even if
    // `foundString` fails.
    size = found.chunks.reduce((sum, chunk) => sum + chunk.length, 0);
    return { read: { path: requested, content: await foundString(found, control) }, size };
  } catch (error) {
    // A caller that is gone must end the whole batch, not become the error of one file.
    checkControl(control);
    return { read: { path: requested, error: batchError(error, limit) }, size };
  }
}

function batchError(error: unknown, limit: number): string {
  const code = errorCode(error);
  // Blames whichever bound was the smaller: with 1 MiB left, a file of 2 MiB is a
  // "batch-overflow"; with 4 MiB or more left, it is the file that is "too-large".
  if (code === 'EFBIG') return limit < MAX_BATCH_FILE_BYTES ? 'batch-overflow' : 'too-large';
  return code ?? failureText(error);
}

/**
 * `take` may have received chunks before a failure, so callers use what they gathered only after
 * this resolves.
 */
async function eachBinaryChunk(
  access: FileAccess,
  actor: PathFileActor,
  target: string,
  take: (chunk: Uint8Array) => void,
): Promise<void> {
  const authorize = authorizeFor(access, actor, 'read');
  const control = controlOf(actor);
  try {
    await readAuthorizedFileValue(target, authorize, MAX_BINARY_FILE_BYTES, control, async (handle) => {
      for await (const chunk of boundedReadChunks(handle, MAX_BINARY_FILE_BYTES, control)) take(chunk);
    });
  } catch (error) {
    assertPathFileCurrent(actor);
    throw errorCode(error) === 'EFBIG' ? fileTooLargeError(MAX_BINARY_FILE_BYTES) : error;
  }
  authorize(target);
}
