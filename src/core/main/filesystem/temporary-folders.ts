/** Folders in the system's temporary one that go with this process, or with the next start after it was killed. */
import { lstat, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { isProcessAlive } from '../platform/process/process-alive.ts';

/** For `mkdtemp`: names the folder after this process. */
export function temporaryPrefix(purpose: string): string {
  return `vorn-${purpose}-${process.pid}-`;
}

/** The variables by which programs find the folder for temporary files. */
export const TEMPORARY_FOLDER_VARIABLES = ['TMPDIR', 'TEMP', 'TMP'] as const;

/** Makes a program keep its temporary files in this folder. */
export function temporaryFolderVariables(folder: string): Record<string, string> {
  return Object.fromEntries(TEMPORARY_FOLDER_VARIABLES.map((name) => [name, folder]));
}

/** An application that was killed leaves its folders behind. */
export async function removeAbandonedFolders(): Promise<void> {
  for (const name of await readdir(tmpdir())) {
    const [, owner] = /^vorn-[a-z-]+-(\d+)-[^-]+$/.exec(name) ?? [];
    if (owner === undefined || isProcessAlive(Number(owner))) continue;
    const folder = path.join(tmpdir(), name);
    const status = await lstat(folder).catch(() => null);
    // Another user could have the removal of a directory end in one of this user's.
    if (status?.uid === (process.getuid?.() ?? 0)) await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
