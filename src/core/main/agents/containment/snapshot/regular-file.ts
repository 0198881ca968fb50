/** Reads of files that others may replace or rewrite meanwhile. They follow no link and never wait for a writer. */
import { type BigIntStats, closeSync, fstatSync, lstatSync, open, read } from 'node:fs';
import { createHash, hash } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { promisify } from 'node:util';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { SAFE_READ_FLAGS } from '../../../filesystem/reads/authorized-open.ts';
import { checkSnapshotCancellation, refuseSnapshot } from './snapshot-errors.ts';

const openFile = promisify(open);
const readFile = promisify(read);

/** Some milliseconds of hashing, between which the host does other things. */
const HASHED_PER_TURN = 4 * 1024 * 1024;

export interface RegularFile {
  readonly bytes: Buffer;
  /** Differs once the file was replaced, written or given other permissions. */
  readonly identity: string;
  readonly stat: BigIntStats;
}

export type RegularFileOutcome = RegularFile | 'not-regular' | 'changed' | 'too-large';

export function fileIdentity({ dev, ino, mode, size, mtimeNs, ctimeNs }: BigIntStats): string {
  return [dev, ino, mode, size, mtimeNs, ctimeNs].join(':');
}

export function isExecutable({ mode }: Pick<BigIntStats, 'mode'>): boolean {
  return (mode & 0o111n) !== 0n;
}

/** Of whatever stands there, a link itself too; nothing where it can't be told. */
export function statusOf(place: string): BigIntStats | undefined {
  try {
    return lstatSync(place, { bigint: true, throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}

/** Reads a whole file. With a reserved size, a file of another size has changed. */
export async function readRegularNoFollow(
  file: string,
  maxBytes: number,
  reservedSize?: number,
  signal?: AbortSignal,
): Promise<RegularFileOutcome> {
  const named = lstatSync(file, { bigint: true });
  checkSnapshotCancellation(signal);
  if (!named.isFile()) return 'not-regular';
  const size = Number(named.size);
  if (reservedSize !== undefined && size !== reservedSize) return 'changed';
  if (size > maxBytes) return 'too-large';
  let descriptor: number;
  try {
    descriptor = await openFile(file, SAFE_READ_FLAGS);
  } catch (error) {
    if (errorCode(error) === 'ELOOP') return 'not-regular';
    throw error;
  }
  try {
    const opened = fstatSync(descriptor, { bigint: true });
    checkSnapshotCancellation(signal);
    if (!opened.isFile() || fileIdentity(opened) !== fileIdentity(named)) return 'changed';
    // One byte more than expected: a read that fills it has met a longer file.
    const buffer = Buffer.allocUnsafe(size + 1);
    const filled = await readInto(descriptor, buffer, signal);
    const stat = fstatSync(descriptor, { bigint: true });
    const identity = fileIdentity(stat);
    if (filled !== size || identity !== fileIdentity(opened)) return 'changed';
    return { bytes: buffer.subarray(0, size), identity, stat };
  } finally {
    closeSync(descriptor);
  }
}

/** Reads a stored image into memory that held the same image before. */
export async function readIntoConsumedBuffer(file: string, bytes: Buffer, signal?: AbortSignal): Promise<Buffer> {
  const descriptor = await openFile(file, SAFE_READ_FLAGS);
  try {
    const before = fstatSync(descriptor, { bigint: true });
    if (!before.isFile() || before.size !== BigInt(bytes.length)) refuseSnapshot('failed', 'a stored image changed');
    const filled = await readInto(descriptor, bytes, signal);
    const isSame = fileIdentity(fstatSync(descriptor, { bigint: true })) === fileIdentity(before);
    if (filled < bytes.length || !isSame) refuseSnapshot('failed', 'a stored image changed');
    return bytes;
  } finally {
    closeSync(descriptor);
  }
}

async function readInto(descriptor: number, buffer: Buffer, signal: AbortSignal | undefined): Promise<number> {
  let filled = 0;
  while (filled < buffer.length) {
    const { bytesRead } = await readFile(descriptor, buffer, filled, buffer.length - filled, filled);
    checkSnapshotCancellation(signal);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return filled;
}

/** The SHA-256 of some bytes in lower-case hexadecimal digits. A large file doesn't hold the host meanwhile. */
export async function digestOf(bytes: Uint8Array): Promise<string> {
  if (bytes.length <= HASHED_PER_TURN) return hash('sha256', bytes, 'hex');
  const sum = createHash('sha256');
  for (let start = 0; start < bytes.length; start += HASHED_PER_TURN) {
    sum.update(bytes.subarray(start, start + HASHED_PER_TURN));
    await nextTurn();
  }
  return sum.digest('hex');
}
