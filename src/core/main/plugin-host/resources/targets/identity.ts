import { lstatSync, statSync } from 'node:fs';
import path from 'node:path';

const ABSENT = 'absent';

/** Of the folder that holds a file; null where there is none. */
export function folderIdentity(file: string): string | null {
  try {
    const status = statSync(path.dirname(file), { bigint: true });
    return status.isDirectory() && path.dirname(file) !== file ? `${status.dev}:${status.ino}` : null;
  } catch {
    return null;
  }
}

/** "absent" for a free name; null for anything but a regular file. A new file often gets a removed one's number. */
export function fileIdentity(file: string): string | null {
  try {
    const status = lstatSync(file, { bigint: true, throwIfNoEntry: false });
    if (!status) return ABSENT;
    return status.isFile() ? `${status.dev}:${status.ino}:${status.birthtimeNs}` : null;
  } catch {
    return null;
  }
}

export function destinationIdentity(destination: string): string | null {
  const [folder, file] = [folderIdentity(destination), fileIdentity(destination)];
  return folder === null || file === null ? null : `${folder}/${file}`;
}

/** The folder's identity, and the file's or "absent". Throws for a path that is no file in a folder. */
export function transferTargetIdentity(destination: string): string {
  const identity = destinationIdentity(destination);
  if (identity === null) throw new Error('target_changed: that destination is not a file in a folder');
  return identity;
}

export function isAbsentIdentity(identity: string | null): boolean {
  return identity?.endsWith(ABSENT) === true;
}
