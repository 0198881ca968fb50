/** Looks at files of a project or an installation. Whatever can't be examined counts as absent. */
import { readFileSync, realpathSync, statSync, type Stats } from 'node:fs';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';

function realPathIf(path: string, isWanted: (status: Stats) => boolean): string | null {
  try {
    const real = realpathSync.native(path);
    return isWanted(statSync(real)) ? real : null;
  } catch {
    return null;
  }
}

/** The real path of a regular file, else null. */
export function realFile(path: string): string | null {
  return realPathIf(path, (status) => status.isFile());
}

/** The real path of a directory, else null. */
export function realDirectory(path: string): string | null {
  return realPathIf(path, (status) => status.isDirectory());
}

/** Null for a file that is larger, unreadable, or holds anything but a record. */
export function readJsonRecord(path: string, maxBytes: number): Record<string, unknown> | null {
  const real = realPathIf(path, (status) => status.isFile() && status.size <= maxBytes);
  try {
    const value: unknown = real === null ? null : JSON.parse(new TextDecoder().decode(readFileSync(real)));
    return isPlainRecord(value) ? value : null;
  } catch {
    return null;
  }
}
