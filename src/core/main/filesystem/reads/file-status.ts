import { type BigIntStats, fstatSync } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';

/** The status record that callers outside this folder see: plain numbers, times in milliseconds. */
export interface PublicReadStat {
  readonly dev: number;
  readonly ino: number;
  readonly mode: number;
  readonly nlink: number;
  readonly uid: number;
  readonly gid: number;
  readonly rdev: number;
  readonly size: number;
  readonly blksize: number;
  readonly blocks: number;
  readonly atimeMs: number;
  readonly mtimeMs: number;
  readonly ctimeMs: number;
  readonly birthtimeMs: number;
  isFile(): boolean;
  isDirectory(): boolean;
  isBlockDevice(): boolean;
  isCharacterDevice(): boolean;
  isSymbolicLink(): boolean;
  isFIFO(): boolean;
  isSocket(): boolean;
}

export function publicReadStat(status: BigIntStats): PublicReadStat {
  return {
    dev: Number(status.dev),
    ino: Number(status.ino),
    mode: Number(status.mode),
    nlink: Number(status.nlink),
    uid: Number(status.uid),
    gid: Number(status.gid),
    rdev: Number(status.rdev),
    size: Number(status.size),
    blksize: Number(status.blksize),
    blocks: Number(status.blocks),
    atimeMs: milliseconds(status.atimeNs),
    mtimeMs: milliseconds(status.mtimeNs),
    ctimeMs: milliseconds(status.ctimeNs),
    birthtimeMs: milliseconds(status.birthtimeNs),
    isFile: () => status.isFile(),
    isDirectory: () => status.isDirectory(),
    isBlockDevice: () => status.isBlockDevice(),
    isCharacterDevice: () => status.isCharacterDevice(),
    isSymbolicLink: () => status.isSymbolicLink(),
    isFIFO: () => status.isFIFO(),
    isSocket: () => status.isSocket(),
  };
}

/** The status of an open file. It takes microseconds; a turn through the thread pool takes a hundred times that. */
export function statusOfOpen(handle: FileHandle): BigIntStats {
  return fstatSync(handle.fd, { bigint: true });
}

/** Whether both records describe one file-system object. */
export function isSameObject(left: BigIntStats, right: BigIntStats): boolean {
  return left.dev === right.dev && left.ino === right.ino;
}

/** Whether both records describe one file with nothing written in between. */
export function isUnchangedFile(left: BigIntStats, right: BigIntStats): boolean {
  return isSameObject(left, right) && left.size === right.size && left.mtimeNs === right.mtimeNs;
}

function milliseconds(nanoseconds: bigint): number {
  return Number(nanoseconds / 1_000_000n) + Number(nanoseconds % 1_000_000n) / 1_000_000;
}
