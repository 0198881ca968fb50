/** Tells which of a few files a process, or anything that it started, holds open. */
import type { ExecuteProcess } from '../../../../platform/process/process-execution.ts';
import { comparableFsPath, pathForPlatform } from '../../../../platform/paths/comparable-path.ts';
import { darwinHeld } from './darwin.ts';
import { linuxHeld } from './linux.ts';
import { windowsHeld } from './windows.ts';

/**
 * Candidates past the 64th absolute path are never asked about, so callers should put the
 * likeliest files first.
 */
export const FILE_HOLDER_CANDIDATE_LIMIT = 64;

/** Null whenever there is no answer, whatever the reason. */
export type FileHolderProbe = (rootPid: number, candidates: readonly string[]) => Promise<string | null>;

export function createFileHolderProbe(
  execute: ExecuteProcess,
  platform: NodeJS.Platform = process.platform,
): FileHolderProbe {
  const held = async (rootPid: number, candidates: readonly string[]): Promise<string | null> => {
    if (platform === 'win32') return await windowsHeld(execute, rootPid, candidates);
    if (platform === 'linux') return await linuxHeld(rootPid, candidates);
    return platform === 'darwin' ? await darwinHeld(execute, rootPid, candidates) : null;
  };
  return async (rootPid, candidates) => {
    try {
      if (!Number.isSafeInteger(rootPid) || rootPid <= 0) return null;
      const { isAbsolute } = pathForPlatform(platform);
      // Relative paths are dropped before the cut, so they take up none of the 64 places. What
      // counts as absolute follows the given platform, not the host: 'x' is dropped for win32
      // while 'C:\a' stays.
      const kept = candidates.filter((path) => isAbsolute(path)).slice(0, FILE_HOLDER_CANDIDATE_LIMIT);
      if (kept.length === 0) return null;
      // Awaited inside the try, so that a failing program or unreadable output ends as null and
      // not as a rejection.
      const answer = await held(rootPid, kept);
      if (answer === null) return null;
      // Paths are compared in their comparable form, but the answer is returned in the spelling it
      // came in.
      const same = comparableFsPath(answer, platform);
      return kept.some((path) => comparableFsPath(path, platform) === same) ? answer : null;
    } catch {
      return null;
    }
  };
}
