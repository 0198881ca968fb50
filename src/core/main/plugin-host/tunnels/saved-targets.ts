/** Reads the connections that a person has saved in a package, from the file that the package keeps of them. */
import type { BigIntStats } from 'node:fs';
import { constants } from 'node:fs';
import { lstat, open, type FileHandle } from 'node:fs/promises';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { TUNNEL_FILE_LIMITS } from './limits.ts';
import { project, type TunnelProjection } from './projection.ts';

const { catalogBytes } = TUNNEL_FILE_LIMITS;

export interface SavedTargets {
  readonly schemaVersion: number;
  readonly items: readonly unknown[];
  readonly mtimeMs: number;
}

const isSameFile = (one: BigIntStats, other: BigIntStats): boolean => one.dev === other.dev && one.ino === other.ino;
const isUnchanged = (one: BigIntStats, other: BigIntStats): boolean =>
  one.size === other.size && one.mtimeNs === other.mtimeNs;

/** Null for any file that is not sound, or that changes while it is read: the package may be writing it. */
export async function readTunnelCatalog(
  file: string,
  schemaVersion: number,
  maxItems: number,
  projection: TunnelProjection,
): Promise<SavedTargets | null> {
  let handle: FileHandle | undefined;
  let bytes: Buffer | undefined;
  try {
    const named = await lstat(file, { bigint: true });
    if (!named.isFile() || named.size > catalogBytes) return null;
    // Without waiting: a pipe may have taken the file's place.
    handle = await open(file, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
    const held = await handle.stat({ bigint: true });
    if (!held.isFile() || !isSameFile(held, named) || !isUnchanged(held, named)) return null;
    bytes = await readWithin(handle, catalogBytes);
    const after = await handle.stat({ bigint: true });
    const path = await lstat(file, { bigint: true });
    const isStill = path.isFile() && isSameFile(path, after) && isUnchanged(after, held) && isUnchanged(path, after);
    if (!isStill || bytes.length > catalogBytes) return null;
    const value: unknown = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
    if (!isRecord(value) || value['schemaVersion'] !== schemaVersion) return null;
    const { items } = value;
    if (!Array.isArray(items) || items.length > maxItems) return null;
    const projected = items.map((item) => project(item, projection));
    return { schemaVersion, items: projected, mtimeMs: Number(held.mtimeMs) };
  } catch {
    return null;
  } finally {
    bytes?.fill(0);
    await handle?.close().catch(() => undefined);
  }
}

/** One byte more than allowed tells that the file has grown. */
async function readWithin(handle: FileHandle, maximum: number): Promise<Buffer> {
  const buffer = Buffer.alloc(Math.min(maximum, Number((await handle.stat()).size)) + 1);
  let length = 0;
  while (length < buffer.length) {
    const { bytesRead } = await handle.read(buffer, length, buffer.length - length, length);
    if (bytesRead === 0) break;
    length += bytesRead;
  }
  return buffer.subarray(0, length);
}
