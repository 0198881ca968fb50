import { randomBytes } from 'node:crypto';
import { lstatSync, rmdirSync, rmSync } from 'node:fs';
import { type FileHandle, lstat, mkdir, open, realpath, rm } from 'node:fs/promises';
import path from 'node:path';
import { closeQuietly } from '../../../filesystem/reads/authorized-open.ts';
import { syncDirectory } from '../../../filesystem/durable/atomic-write.ts';
import { errorCode, isNotFound } from '../../../filesystem/file-errors.ts';
import { isPluginConfigSlotRevision, PLUGIN_CONFIG_STAGE_PREFIX, type PluginConfigSlot } from './receipts.ts';

export interface PluginConfigStagedFile extends PluginConfigSlot {
  readonly path: string;
}

const ATTEMPTS = 3;
const DIRECTORY_MODE = 0o755;

export const mintPluginConfigSlotRevision = (): string => randomBytes(16).toString('hex');

/** The staged file's place beside a target, or null for a relative target or a malformed slot. */
export function pluginConfigNativeSlotPath(targetPath: string, { slotRevision }: PluginConfigSlot): string | null {
  if (!path.isAbsolute(targetPath) || !isPluginConfigSlotRevision(slotRevision)) return null;
  return path.join(path.dirname(targetPath), PLUGIN_CONFIG_STAGE_PREFIX + slotRevision);
}

/**
 * Writes the new text beside its target. `announce` hears the file's name before there is a file, so that somebody
 * removes it even if this process dies.
 */
export async function createPluginConfigStagedFile(
  targetPath: string,
  text: string,
  mode: number,
  announce: (stagedPath: string) => void = () => {},
  slotRevision: () => string = mintPluginConfigSlotRevision,
): Promise<PluginConfigStagedFile | null> {
  for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
    const slot = { slotRevision: slotRevision() };
    const staged = pluginConfigNativeSlotPath(targetPath, slot);
    if (!staged) return null;
    let handle: FileHandle | undefined;
    try {
      announce(staged);
      handle = await open(staged, 'wx', mode);
      await handle.writeFile(text, 'utf8');
      // The process's mask may have narrowed it.
      await handle.chmod(mode);
      await handle.sync();
      await handle.close();
      await syncDirectory(path.dirname(staged));
      return Object.freeze({ path: staged, ...slot });
    } catch (error) {
      if (handle) {
        await closeQuietly(handle);
        await rm(staged, { force: true }).catch(() => {});
      }
      if (handle || errorCode(error) !== 'EEXIST') return null;
    }
  }
  return null;
}

export const PROBE_NAMES = ['first', 'second', 'target'];

/** Nothing else is ever removed, whatever the journal says. */
const ANNOUNCED_NAME = /^\.vorn-config-(?:stage|probe)-[0-9a-f]{32}$/;

/** Removes what a dead process had announced: a staged file, or the folder in which it tried out a volume. */
export function removeAnnounced(announced: string): void {
  if (!ANNOUNCED_NAME.test(path.basename(announced))) return;
  if (!lstatSync(announced, { throwIfNoEntry: false })?.isDirectory()) {
    rmSync(announced, { force: true });
    return;
  }
  for (const name of PROBE_NAMES) rmSync(path.join(announced, name), { force: true });
  rmdirSync(announced);
}

/** The file's path below a directory whose folders exist and are no links; null when that can't be had. */
export async function ensureDirectories(base: string, relative: string): Promise<string | null> {
  try {
    await mkdir(base, { recursive: true, mode: DIRECTORY_MODE });
    if ((await realpath(base)) !== base) return null;
    let directory = base;
    for (const segment of relative.split('/').slice(0, -1)) {
      directory = path.join(directory, segment);
      if (!(await isDirectoryOrMade(directory))) return null;
    }
    const file = path.join(base, ...relative.split('/'));
    return (await realpath(path.dirname(file))) === path.dirname(file) ? file : null;
  } catch {
    return null;
  }
}

async function isDirectoryOrMade(directory: string): Promise<boolean> {
  try {
    return (await lstat(directory)).isDirectory();
  } catch (error) {
    if (!isNotFound(error)) throw error;
    await mkdir(directory, { mode: DIRECTORY_MODE });
    return true;
  }
}
