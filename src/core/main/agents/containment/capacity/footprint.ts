/** What agents' workspaces take of a disk. */
import { type BigIntStats, lstatSync } from 'node:fs';
import { readdir, statfs } from 'node:fs/promises';
import path from 'node:path';
import { isNotFound } from '../../../filesystem/file-errors.ts';
import type { AgentWorkspaceCapacity } from './limits.ts';

export interface Estimate {
  readonly bytes: number;
  readonly entries: number;
}

export interface CapacityRefusal {
  readonly code:
    | 'workspace_generation_limit_exceeded'
    | 'workspace_recovery_capacity_exceeded'
    | 'workspace_free_space_reserve'
    | 'workspace_inode_reserve';
  readonly detail: string;
}

/** Blocks and inodes of the volume that a directory lies on. */
export type VolumeStatistics = (directory: string) => Promise<{
  readonly bavail: number;
  readonly bsize: number;
  readonly files: number;
  readonly ffree: number;
}>;

export const defaultStatfs: VolumeStatistics = (directory) => statfs(directory);

const BLOCK_BYTES = 512;
const sizeOf = ({ size, blocks }: BigIntStats): number => Math.max(Number(size), Number(blocks) * BLOCK_BYTES);

/** A store that was never used has nothing. One whose own directory is no directory can't be counted. */
export async function names(directory: string): Promise<string[]> {
  try {
    return await readdir(directory);
  } catch (error) {
    const parent = lstatSync(path.dirname(directory), { throwIfNoEntry: false });
    if (isNotFound(error) && !lstatSync(directory, { throwIfNoEntry: false }) && (parent?.isDirectory() ?? true))
      return [];
    throw error;
  }
}

/** The bytes of a tree. It fails where a part can't be read. */
export async function footprint(root: string): Promise<number> {
  let bytes = 0;
  const directories = [root];
  for (const directory of directories) {
    for (const name of await names(directory)) {
      const place = path.join(directory, name);
      const status = lstatSync(place, { bigint: true, throwIfNoEntry: false });
      if (!status) continue;
      bytes += sizeOf(status);
      if (status.isDirectory()) directories.push(place);
    }
  }
  return bytes;
}

/** Why a volume can't take so much more, or null. */
export async function volumeReserveIssue(
  directory: string,
  estimate: Estimate,
  capacity: AgentWorkspaceCapacity,
  statistics: VolumeStatistics = defaultStatfs,
): Promise<CapacityRefusal | null> {
  const volume = await statistics(directory).catch(() => null);
  if (!volume) {
    return { code: 'workspace_free_space_reserve', detail: 'the free space of the volume cannot be read' };
  }
  if (volume.bavail * volume.bsize - estimate.bytes < capacity.freeBytesReserve) {
    return { code: 'workspace_free_space_reserve', detail: 'the volume would fall below its free-space reserve' };
  }
  // Some file systems make inodes as they need them and report none.
  if (volume.files > 0 && volume.ffree - estimate.entries < capacity.freeInodesReserve) {
    return { code: 'workspace_inode_reserve', detail: 'the volume would fall below its free-inode reserve' };
  }
  return null;
}
