/** The file-system actions of cache programs, each in both forms. */
import {
  type BigIntStats,
  closeSync,
  constants,
  existsSync,
  fstatSync,
  fsync,
  fsyncSync,
  lstatSync,
  mkdirSync,
  open,
  openSync,
  read,
  readdirSync,
  readSync,
  statfsSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import { readdir, statfs } from 'node:fs/promises';
import { promisify } from 'node:util';

import { PRIVATE_DIRECTORY_MODE } from '../../../../../filesystem/durable/limits.ts';
import { PRIVATE_FILE_MODE } from '../storage/layout.ts';
import { atOnce, step, withCleanup, type CacheReadProgram } from './program.ts';

/**
 * Windows lacks this flag, and 0 adds no bit to the flags it is combined with. Elsewhere only a
 * link in the last part of the path makes the open fail; links further up are still followed.
 */
export const NO_FOLLOW = constants.O_NOFOLLOW ?? 0;
export const DIRECTORY_FLAGS = constants.O_RDONLY | (constants.O_DIRECTORY ?? 0) | NO_FOLLOW;

/** Never follows a link. */
export function statusOf(target: string): BigIntStats {
  return lstatSync(target, { bigint: true });
}

/**
 * Only a missing entry gives undefined; other failures, such as a refused permission, are still
 * thrown.
 */
export function statusIfPresent(target: string): BigIntStats | undefined {
  return lstatSync(target, { bigint: true, throwIfNoEntry: false });
}

/**
 * Describes the file that is open, even if its name has since come to point elsewhere. Comparing
 * this with the status of the name reveals a swap between examining and opening.
 */
export function statusOfDescriptor(descriptor: number): BigIntStats {
  return fstatSync(descriptor, { bigint: true });
}

/** Opens a new private file for writing; fails with "EEXIST" when the name is taken. */
export function createExclusively(file: string): number {
  return openSync(file, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | NO_FOLLOW, PRIVATE_FILE_MODE);
}

export function examine(target: string): CacheReadProgram<BigIntStats> {
  return atOnce(() => statusOf(target));
}

export function examineIfPresent(target: string): CacheReadProgram<BigIntStats | undefined> {
  return atOnce(() => statusIfPresent(target));
}

export function examineDescriptor(descriptor: number): CacheReadProgram<BigIntStats> {
  return atOnce(() => statusOfDescriptor(descriptor));
}

/**
 * Unlike `examineIfPresent` this follows links, so a dangling link counts as absent.
 */
export function exists(target: string): CacheReadProgram<boolean> {
  return atOnce(() => existsSync(target));
}

/**
 * A directory that already exists is no failure and keeps the mode it has, so success does not
 * prove that it is private.
 */
export function makeDirectory(directory: string): CacheReadProgram {
  return atOnce(() => void mkdirSync(directory, { recursive: true, mode: PRIVATE_DIRECTORY_MODE }));
}

export function listNames(directory: string): CacheReadProgram<string[]> {
  return step({ sync: () => readdirSync(directory), async: () => readdir(directory) });
}

export function openFile(file: string, flags: number): CacheReadProgram<number> {
  return step({ sync: () => openSync(file, flags), async: () => promisify(open)(file, flags) });
}

export function createFile(file: string): CacheReadProgram<number> {
  return atOnce(() => createExclusively(file));
}

/**
 * May read fewer bytes than the buffer holds, and answers 0 at the end of the file, so callers
 * loop and advance `position` by the count. The promisified `read` resolves to an object, which is
 * unwrapped to match the blocking form.
 */
export function readInto(descriptor: number, buffer: Buffer, position: number): CacheReadProgram<number> {
  return step({
    sync: () => readSync(descriptor, buffer, 0, buffer.length, position),
    async: async () => (await promisify(read)(descriptor, buffer, 0, buffer.length, position)).bytesRead,
  });
}

/** For records of some hundred bytes. */
export function writeRecord(descriptor: number, record: object): CacheReadProgram {
  // Given a descriptor, `writeFileSync` writes from the current position and does not truncate
  // first, so a shorter record written over a longer one would leave its tail.
  return atOnce(() => writeFileSync(descriptor, JSON.stringify(record)));
}

export function flush(descriptor: number): CacheReadProgram {
  return step({ sync: () => fsyncSync(descriptor), async: () => promisify(fsync)(descriptor) });
}

/**
 * Marked as clean-up, so the descriptor is closed after an abort even where the step is not
 * wrapped in `withCleanup`.
 */
export function closeFile(descriptor: number): CacheReadProgram {
  return atOnce(() => closeSync(descriptor), true);
}

/**
 * Not marked as clean-up: after an abort it fails without removing anything, unless `withCleanup`
 * or `undoAndFail` runs it as one.
 */
export function removeFile(file: string): CacheReadProgram {
  return atOnce(() => unlinkSync(file));
}

export function* freeBytes(target: string): CacheReadProgram<bigint> {
  const { bavail, bsize } = yield* step({
    sync: () => statfsSync(target, { bigint: true }),
    async: () => statfs(target, { bigint: true }),
  });
  // `bavail` leaves out blocks reserved for the superuser. With 1000 blocks of 4096 bytes the
  // answer is 4096000n.
  return bavail * bsize;
}

/** Windows has no way to do it, and needs none. */
export function* flushDirectory(directory: string, platform: NodeJS.Platform = process.platform): CacheReadProgram {
  if (platform === 'win32') return;
  const descriptor = yield* openFile(directory, DIRECTORY_FLAGS);
  // Neither program has begun when it is passed in, so the close runs after the flush, and also
  // when the flush fails.
  yield* withCleanup(flush(descriptor), closeFile(descriptor), 'generation directory durability and close failed');
}
