/** Finds programs and pins them. No lookup here throws: what can't be read is not there. */
import { realpathSync, statSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { type Environment, environmentValue } from '../../../platform/process/environment.ts';
import { findExecutableSync } from '../../../platform/process/tools/executable.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import { throwIfCancelled } from '../../../language-services/packages/developer-tools.ts';
import { MAX_LOOKUP_PATH_ENTRIES, MAX_PROBE_OUTPUT_CHARS, TOOL_PROBE_TIMEOUT_MS } from './limits.ts';
import { temporaryPrefix } from '../../../filesystem/temporary-folders.ts';

export interface ExecutableIdentity {
  /** As it was found. Start it by this path: a virtual environment's Python is a link to another. */
  readonly path: string;
  readonly realPath: string;
  readonly dev: number;
  readonly ino: number;
  readonly size: number;
  readonly mtimeMs: number;
}

export function executableIdentity(file: string): ExecutableIdentity | null {
  try {
    const realPath = realpathSync.native(file);
    const status = statSync(realPath);
    const { dev, ino, size, mtimeMs } = status;
    return status.isFile() ? { path: file, realPath, dev, ino, size, mtimeMs } : null;
  } catch {
    return null;
  }
}

export function resolveExecutableIdentity(
  command: string,
  env: Environment,
  platform: NodeJS.Platform = process.platform,
): ExecutableIdentity | null {
  if (path.isAbsolute(command)) return executableIdentity(command);
  const isWindows = platform === 'win32';
  const folders = (environmentValue(env, 'PATH', platform) ?? '').split(isWindows ? ';' : ':').filter(Boolean);
  for (const folder of folders.slice(0, MAX_LOOKUP_PATH_ENTRIES)) {
    for (const suffix of isWindows ? ['.exe', '.cmd', '.bat', ''] : ['']) {
      const identity = executableIdentity(path.resolve(folder, command + suffix));
      if (identity) return identity;
    }
  }
  return null;
}

export function executableFingerprint({ realPath, dev, ino, size, mtimeMs }: ExecutableIdentity): string {
  return [dev, ino, size, mtimeMs, realPath].join(':');
}

export function sameExecutable(before: ExecutableIdentity, after: ExecutableIdentity | null): boolean {
  return after !== null && executableFingerprint(before) === executableFingerprint(after);
}

/** The real path of a tool of the person's, such as "git"; `searchPath` is their `pathWithUserToolDirectories()`. */
export function resolveUserToolExecutable(command: string, searchPath: string): string | null {
  if (!/^[A-Za-z0-9][\w.+-]{0,63}$/.test(command)) return null;
  const found = findExecutableSync(command, { cwd: path.sep, env: { PATH: searchPath } });
  return (found && executableIdentity(found)?.realPath) || null;
}

/**
 * The beginning of what a program prints, or null when it fails. It runs in an empty folder: Python imports from its
 * working folder, and js-debug takes an option that it doesn't know for the name of a socket to make there.
 */
export async function probeOutput(
  exec: ExecuteProcess,
  program: string,
  args: readonly string[],
  env: Environment,
  signal: AbortSignal | undefined,
): Promise<{ readonly stdout: string; readonly whole: string } | null> {
  throwIfCancelled(signal);
  const cwd = await mkdtemp(path.join(tmpdir(), temporaryPrefix('probe')));
  const options = { cwd, env, timeoutMs: TOOL_PROBE_TIMEOUT_MS, ...(signal && { signal }) };
  const result = await exec(program, args, options).catch(() => null);
  await rm(cwd, { recursive: true, force: true, maxRetries: 3 });
  throwIfCancelled(signal);
  if (result?.code !== 0) return null;
  const cut = (output: string): string => output.slice(0, MAX_PROBE_OUTPUT_CHARS);
  return { stdout: cut(result.stdout), whole: cut(`${result.stdout}\n${result.stderr}`) };
}
