/**
 * The hashes of files as they were last read. A package is checked at every step of its way, and one of hundreds of
 * megabytes would hold the host each time: so it is read ahead, in pieces, and its checks then look at its files alone.
 */
import { createHash } from 'node:crypto';
import type { BigIntStats } from 'node:fs';
import { lstat, open, readdir } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { keepNewest } from '#core/shared/plugin-api/lanes/recent.ts';
import { SAFE_READ_FLAGS } from '../../../../../filesystem/reads/authorized-open.ts';
import { READ_CHUNK_BYTES } from '../../../../../filesystem/reads/limits.ts';
import { COARSE_CHANGE_TIME_MS, FINE_CHANGE_TIME_MS, MAX_KNOWN_HASHES, PLUGIN_ARCHIVE_LIMITS } from '../limits.ts';
import { packageArtifactFingerprint } from '../reads/entries.ts';

const SECOND_NS = 1_000_000_000n;

const hashes = new Map<string, string>();

/** Undefined for a file that has changed since, in any way. */
export function knownHash(status: BigIntStats): string | undefined {
  return hashes.get(packageArtifactFingerprint(status));
}

/** `readAt` is when the reading began, `status` how the file has been ever since. */
export function rememberHash(status: BigIntStats, sha256: string, readAt: number): void {
  // A change soon after the last one would get the same time.
  if (settledAt(status) > readAt) return;
  keepNewest(hashes.set(packageArtifactFingerprint(status), sha256), MAX_KNOWN_HASHES);
}

function settledAt({ ctimeNs }: BigIntStats): number {
  const grainMs = ctimeNs % SECOND_NS === 0n ? COARSE_CHANGE_TIME_MS : FINE_CHANGE_TIME_MS;
  return Number(ctimeNs / 1_000_000n) + grainMs;
}

/** What can't be read is left to the check, which then says what is wrong with it. */
export async function learnPackageHashes(directory: string): Promise<void> {
  let entries = 0;
  const learn = async (folder: string): Promise<void> => {
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      entries += 1;
      if (entries > PLUGIN_ARCHIVE_LIMITS.maxEntries) return;
      const target = path.join(folder, entry.name);
      if (entry.isDirectory()) await learn(target);
      else if (entry.isFile()) await learnFile(target);
    }
  };
  await learn(directory).catch(() => undefined);
}

async function learnFile(file: string): Promise<void> {
  const named = await lstat(file, { bigint: true });
  if (knownHash(named) !== undefined) return;
  const waitMs = settledAt(named) - Date.now();
  if (waitMs > 0 && waitMs <= COARSE_CHANGE_TIME_MS) await delay(waitMs);
  const readAt = Date.now();
  await using handle = await open(file, SAFE_READ_FLAGS);
  const opened = await handle.stat({ bigint: true });
  if (!opened.isFile()) return;
  const hash = createHash('sha256');
  const buffer = Buffer.allocUnsafe(READ_CHUNK_BYTES);
  for (let position = 0; position < opened.size;) {
    const { bytesRead } = await handle.read(buffer, 0, buffer.length, position);
    if (bytesRead === 0) return;
    hash.update(buffer.subarray(0, bytesRead));
    position += bytesRead;
  }
  const after = await handle.stat({ bigint: true });
  const isSame = packageArtifactFingerprint(after) === packageArtifactFingerprint(opened);
  if (isSame) rememberHash(after, hash.digest('hex'), readAt);
}
