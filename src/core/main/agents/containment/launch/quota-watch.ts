/** Keeps a contained program from filling the disk, which no limit of the operating system does. */
import { lstatSync } from 'node:fs';
import { opendir, statfs as readVolume } from 'node:fs/promises';
import path from 'node:path';
import { CONTAINED_QUOTA, type ContainedQuota } from '../../../platform/containment/limits.ts';

export interface WritableMeasure {
  readonly entries: number;
  /** Of regular files. */
  readonly bytes: number;
}

export interface QuotaWatch {
  readonly intervalMs: number;
  /** Why the quota is broken, or null. */
  check(): Promise<string | null>;
}

/** Free blocks are those that ordinary users may take. */
export type VolumeQuery = (root: string) => Promise<{ readonly bavail: number; readonly bsize: number }>;

/** Counts no further than one past the cap. */
export async function measureWritable(
  roots: readonly string[],
  cap: number = Number.MAX_SAFE_INTEGER,
): Promise<WritableMeasure> {
  let entries = 0;
  let bytes = 0;
  const walk = async (folder: string): Promise<void> => {
    try {
      for await (const entry of await opendir(folder)) {
        if (entries > cap) return;
        entries += 1;
        const place = path.join(folder, entry.name);
        if (entry.isDirectory()) await walk(place);
        else if (entry.isFile()) bytes += sizeOf(place);
      }
    } catch {
      // The program may remove a folder, or close it, while it is read.
    }
  };
  for (const root of roots) await walk(root);
  return { entries, bytes };
}

function sizeOf(file: string): number {
  try {
    return lstatSync(file).size;
  } catch {
    return 0;
  }
}

/** Measures the folders as they are now: what comes later counts against the quota. */
export async function createQuotaWatch(
  roots: readonly string[],
  quota: ContainedQuota = CONTAINED_QUOTA,
  statfs: VolumeQuery = readVolume,
): Promise<QuotaWatch> {
  const { intervalMs, newEntries, growthBytes, freeBytesReserve } = quota;
  const before = await measureWritable(roots);
  return Object.freeze({
    intervalMs,
    async check() {
      const now = await measureWritable(roots, before.entries + newEntries);
      if (now.entries - before.entries > newEntries) return `more than ${newEntries} new entries`;
      if (now.bytes - before.bytes > growthBytes) return `more than ${growthBytes} bytes of growth`;
      const volume = await statfs(roots[0]!).catch(() => null);
      if (!volume) return 'the free space of the volume cannot be read';
      const isLow = volume.bavail * volume.bsize < freeBytesReserve;
      return isLow ? 'the volume is below its free-space reserve' : null;
    },
  });
}
