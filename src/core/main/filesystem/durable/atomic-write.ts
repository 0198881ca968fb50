import path from 'node:path';

import { isSameFsPath } from '../../platform/paths/comparable-path.ts';
import { changedFileError, errorCode, isNotFound } from '../file-errors.ts';
import { isSameObject } from '../reads/file-status.ts';
import {
  type FileCalls,
  type FileSteps,
  type WritableFile,
  laterCalls,
  nowCalls,
  runLater,
  runNow,
  settled,
} from './file-calls.ts';
import { LARGE_FILE_BYTES, PERMISSION_BITS, WRITE_BATCH_BYTES } from './limits.ts';
import { type PublicationChecks, renameWithRetry, renameWithRetryNow } from './publication.ts';
import { removeTemporaryFile, sweepStaleTemporaries, temporaryPath } from './temporary-file.ts';
import { resolveWriteTarget } from './write-target.ts';

export interface AtomicWriteOptions extends PublicationChecks {
  /** Permission bits of the published file. Without them a replaced file keeps its own. */
  readonly mode?: number | undefined;
}

interface ReplacedFile {
  readonly mode: number;
  readonly size: number;
  readonly userId: number;
  readonly groupId: number;
}

/** Text, bytes, or the pieces of a large file in order. Pieces may be made while earlier ones are written, each in its own memory. */
export type WriteContent = string | Uint8Array | Iterable<Uint8Array> | AsyncIterable<Uint8Array>;

/**
 * Replaces a whole file so that every reader, also after a crash, finds either the old or the complete new one.
 * The write is refused when its target moves under it. Owners that must not lose another process's update take the
 * file's lease first.
 */
export async function atomicWriteTextFile(
  filePath: string,
  content: WriteContent,
  options: AtomicWriteOptions = {},
): Promise<void> {
  await runLater(writeSteps(laterCalls, filePath, content, options, renameWithRetry));
}

/** {@link atomicWriteTextFile} within one turn, holding the host meanwhile: for small documents only. */
export function atomicWriteTextFileSync(
  filePath: string,
  content: string | Uint8Array,
  options: Omit<AtomicWriteOptions, 'verifyPublish'> = {},
): void {
  runNow(writeSteps(nowCalls, filePath, content, options, renameWithRetryNow));
}

/** Flushes a directory, after which a crash can't undo a rename or removal in it. */
export async function syncDirectory(directory: string): Promise<void> {
  await laterCalls.flushDirectory(directory);
}

function* writeSteps(
  calls: FileCalls,
  requestedPath: string,
  content: WriteContent,
  options: AtomicWriteOptions,
  publish: typeof renameWithRetry,
): FileSteps<void> {
  const { authorize = path.resolve } = options;
  const resolveTarget = function* (): FileSteps<string> {
    return authorize(yield* resolveWriteTarget(calls, authorize(requestedPath)));
  };
  const target = yield* resolveTarget();
  const directory = path.dirname(target);
  yield* sweepStaleTemporaries(calls, directory);
  const directoryBefore = yield* settled(calls.status(directory));
  const replaced = yield* replacedFile(calls, target);
  const mode = options.mode ?? replaced?.mode;
  const temporary = temporaryPath(directory);
  let published = false;
  try {
    yield* writeTemporary(calls, temporary, content, mode, replaced);
    if (!isSameFsPath(yield* resolveTarget(), target)) throw changedFileError(requestedPath);
    const directoryAfter = yield* settled(calls.status(directory));
    if (!isSameObject(directoryBefore, directoryAfter)) throw changedFileError(requestedPath);
    if (yield* isLink(calls, target)) throw changedFileError(requestedPath);
    const held = yield* holdLargeFile(calls, target, replaced?.size ?? 0);
    try {
      yield* publish(calls, temporary, target, options);
      published = true;
    } finally {
      if (held !== undefined) yield* closeQuietly(held);
    }
    yield* settled(calls.flushDirectory(directory));
  } catch (error) {
    // What fails after the publication is the flush, which some file systems don't offer: the new file is in place.
    if (!published) yield* abandon(calls, temporary, requestedPath, error);
  }
}

function* writeTemporary(
  calls: FileCalls,
  temporary: string,
  content: WriteContent,
  mode: number | undefined,
  replaced: ReplacedFile | undefined,
): FileSteps<void> {
  const file = yield* settled(calls.open(temporary, 'wx', mode));
  try {
    yield* writeContent(file, content);
    if (replaced !== undefined) yield* keepOwner(file, replaced);
    // The mask of the process may have taken bits away at the creation.
    if (mode !== undefined) yield* settled(file.setMode(mode));
    yield* settled(file.flush());
  } catch (error) {
    yield* closeQuietly(file);
    throw error;
  }
  yield* settled(file.close());
}

/** For a file whose own content doesn't depend on the close, or whose write has failed already. */
function* closeQuietly(file: WritableFile): FileSteps<void> {
  try {
    yield* settled(file.close());
  } catch {
    // Nothing is lost by it.
  }
}

function* writeContent(file: WritableFile, content: WriteContent): FileSteps<void> {
  if (typeof content === 'string') {
    yield* settled(file.write([Buffer.from(content, 'utf8')]));
    return;
  }
  if (content instanceof Uint8Array) {
    yield* settled(file.write([content]));
    return;
  }
  const pieces = Symbol.asyncIterator in content ? content[Symbol.asyncIterator]() : content[Symbol.iterator]();
  let batch: Uint8Array[] = [];
  let batchBytes = 0;
  try {
    for (;;) {
      const next = yield* settled(pieces.next());
      if (next.done === true) break;
      batch.push(next.value);
      batchBytes += next.value.length;
      if (batchBytes < WRITE_BATCH_BYTES) continue;
      yield* settled(file.write(batch));
      batch = [];
      batchBytes = 0;
    }
    yield* settled(file.write(batch));
  } catch (error) {
    yield* settled(pieces.return?.());
    throw error;
  }
}

function* replacedFile(calls: FileCalls, target: string): FileSteps<ReplacedFile | undefined> {
  try {
    const status = yield* settled(calls.status(target));
    return {
      mode: Number(status.mode) & PERMISSION_BITS,
      size: Number(status.size),
      userId: Number(status.uid),
      groupId: Number(status.gid),
    };
  } catch (error) {
    if (isNotFound(error)) return undefined;
    throw error;
  }
}

/** Others who work on the file through its group must not lose it; its user only the administrator can keep. */
function* keepOwner(file: WritableFile, { userId, groupId }: ReplacedFile): FileSteps<void> {
  const ownUserId = process.getuid?.();
  if (ownUserId === undefined || (userId === ownUserId && groupId === process.getgid?.())) return;
  try {
    yield* settled(file.setOwner(ownUserId === 0 ? userId : ownUserId, groupId));
  } catch {
    // A group that we don't belong to can't be given; the content matters more.
  }
}

/**
 * The system takes long to drop a large file, and would do so within the rename, which may hold the host. While the file
 * is open it is dropped only when that is closed.
 */
function* holdLargeFile(calls: FileCalls, target: string, size: number): FileSteps<WritableFile | undefined> {
  if (size < LARGE_FILE_BYTES || process.platform === 'win32') return undefined;
  try {
    return yield* settled(calls.open(target, 'r'));
  } catch {
    return undefined;
  }
}

function* isLink(calls: FileCalls, target: string): FileSteps<boolean> {
  try {
    const status = yield* settled(calls.linkStatus(target));
    return status.isSymbolicLink();
  } catch (error) {
    if (isNotFound(error)) return false;
    throw error;
  }
}

function* abandon(calls: FileCalls, temporary: string, requestedPath: string, failure: unknown): FileSteps<never> {
  try {
    yield* removeTemporaryFile(calls, temporary);
  } catch (cleanupFailure) {
    // A read-only disk refuses to remove also what it never let come into being.
    if (errorCode(cleanupFailure) === 'EROFS') throw failure;
    throw new AggregateError(
      [failure, cleanupFailure],
      `Atomic write and temporary-file cleanup failed: ${requestedPath}`,
    );
  }
  throw failure;
}
