import { statSync } from 'node:fs';
import { chmod, lstat, mkdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Environment } from '../../platform/process/environment.ts';

export const DIRECTORY_MODE = 0o700;
export const FILE_MODE = 0o600;

const OTHERS = 0o077;

/** Where all hosts of this user keep sockets and staged files. Short, since a socket's path must be. */
export function terminalRuntimeDirectory(environment: Environment): string {
  const uid = process.getuid?.() ?? 0;
  const named = environment['XDG_RUNTIME_DIR'] ?? '';
  return isOwn(named, uid) ? path.join(named, 'vorn') : path.join(tmpdir(), `vorn-run-${uid}`);
}

/** After `su`, or in a container, the variable names another user's directory or none. */
function isOwn(directory: string, uid: number): boolean {
  try {
    return path.isAbsolute(directory) && statSync(directory).uid === uid;
  } catch {
    return false;
  }
}

export async function assertRealDirectory(directory: string): Promise<void> {
  if (!(await lstat(directory)).isDirectory()) throw new Error(`Not a regular directory: ${directory}`);
}

/** Makes a directory that only this user can reach, or proves that the one which is there is such. */
export async function privateDirectory(
  directory: string,
  platform = process.platform,
  uid = process.getuid?.(),
): Promise<void> {
  await mkdir(directory, { recursive: true, mode: DIRECTORY_MODE });
  const status = await lstat(directory);
  if (!status.isDirectory()) throw new Error(`Not a regular directory: ${directory}`);
  if (platform === 'win32') return;
  if (uid !== undefined && status.uid !== uid) throw new Error(`Directory belongs to another user: ${directory}`);
  if ((status.mode & OTHERS) === 0) return;
  await chmod(directory, DIRECTORY_MODE);
  if (((await lstat(directory)).mode & OTHERS) !== 0)
    throw new Error(`Directory is reachable by other users: ${directory}`);
}
