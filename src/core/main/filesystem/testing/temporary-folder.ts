import { existsSync, mkdtempSync, realpathSync, rmSync, statfsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';

import { onTestFinished } from 'vitest';

import { removePrivateTree } from '../../plugin-host/packages/admission/cache/storage/private-tree.ts';

/** A fresh real directory that goes with the test. */
export function temporaryFolder(parent = tmpdir()): string {
  const folder = realpathSync(mkdtempSync(path.join(parent, 'vorn-files-')));
  onTestFinished(() => removeFolder(folder));
  return folder;
}

export function removeFolder(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true });
  } catch {
    // Only root can remove a sealed package that way.
    removePrivateTree(folder);
  }
}

const MEMORY_DISK = '/dev/shm';
const ROOM_BYTES = 1024 ** 3;

function hasMemoryDisk(): boolean {
  if (process.platform !== 'linux' || !existsSync(MEMORY_DISK)) return false;
  const { bavail, bsize } = statfsSync(MEMORY_DISK);
  return bavail * bsize > ROOM_BYTES;
}

/**
 * The same in memory, where there is room. For tests that repeat small durable work hundreds of times: they would wait
 * for the disk at each step.
 */
export function memoryFolder(): string {
  return temporaryFolder(hasMemoryDisk() ? MEMORY_DISK : undefined);
}
