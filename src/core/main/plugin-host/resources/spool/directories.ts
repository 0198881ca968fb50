import { rmSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { noneIfMissing } from '../../../filesystem/file-errors.ts';
import { preparePrivateDirectory } from '../../../filesystem/private-directory.ts';

export function windowSpoolDirectory(spoolRoot: string, ownerId: string): string {
  return path.join(spoolRoot, ownerId.replace(/[^A-Za-z0-9_-]/g, '_'));
}

/** A free path for a copy, in a directory that exists. */
export function newSpoolPath(spoolRoot: string, ownerId: string): string {
  return path.join(preparePrivateDirectory(windowSpoolDirectory(spoolRoot, ownerId)), `copy-${mintPluginRefHandle()}`);
}

/** Within the turn: a window that is loaded anew spools into the same directory right after. */
export function removeQuietly(target: string): void {
  try {
    rmSync(target, { recursive: true, force: true });
  } catch {
    // What stays goes with the window's directory, or with the next start's sweep.
  }
}

/** Each process spools below its own name. Those of dead processes are removed. */
export async function sweepAbandonedSpools(directory: string, isAlive: (instance: string) => boolean): Promise<void> {
  const instances = await readdir(directory).catch(noneIfMissing);
  for (const instance of instances) {
    if (!isAlive(instance)) await rm(path.join(directory, instance), { recursive: true, force: true });
  }
}
