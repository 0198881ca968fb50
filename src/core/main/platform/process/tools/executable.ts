import { accessSync, statSync } from 'node:fs';
import { access, constants, realpath, stat } from 'node:fs/promises';
import { delimiter, extname, isAbsolute, join, resolve } from 'node:path';
import { type Environment, environmentValue } from '../environment.ts';

/** Suffixes of programs on Windows when the environment names none. */
export const STANDARD_SUFFIXES = '.COM;.EXE;.BAT;.CMD';

export interface ExecutableSearch {
  /** Where a relative path begins. */
  readonly cwd: string;
  readonly env: Environment;
}

/**
 * The canonical path of the file that a command names on the search path of an environment, or null.
 * Use it wherever a program found once must stay the program that is run.
 */
export async function resolveProcessExecutable(command: string, search: ExecutableSearch): Promise<string | null> {
  for (const place of placesOf(command, search)) {
    for (const file of spellingsOf(place, search.env)) {
      if (await isExecutableFile(file)) return await realpath(file).catch(() => null);
    }
  }
  return null;
}

/** The same search, at once, and the path as it was found: a program behind a link may go by the name it is called with. */
export function findExecutableSync(command: string, search: ExecutableSearch): string | null {
  const files = placesOf(command, search).flatMap((place) => spellingsOf(place, search.env));
  return files.find(isExecutableFileSync) ?? null;
}

/** Whether a command says where its program is, and is not looked up on a search path. */
export function isPathLike(command: string): boolean {
  return isAbsolute(command) || /[\\/]/.test(command);
}

function placesOf(command: string, { cwd, env }: ExecutableSearch): readonly string[] {
  if (command === '') return [];
  if (isPathLike(command)) return [resolve(cwd, command)];
  const directories = (environmentValue(env, 'PATH') ?? '').split(delimiter).filter(Boolean);
  return directories.map((directory) => resolve(cwd, join(directory, command)));
}

/** Windows tools often stand beside a shell script of the same name, which must not win there. */
function spellingsOf(file: string, env: Environment): readonly string[] {
  const isWindows = process.platform === 'win32';
  const suffixes = (environmentValue(env, 'PATHEXT') ?? (isWindows ? STANDARD_SUFFIXES : ''))
    .split(';')
    .filter(Boolean);
  const suffixed = suffixes.map((suffix) => file + suffix);
  return isWindows && extname(file) === '' ? [...suffixed, file] : [file, ...suffixed];
}

async function isExecutableFile(file: string): Promise<boolean> {
  try {
    await access(file, constants.X_OK);
    return (await stat(file)).isFile();
  } catch {
    return false;
  }
}

function isExecutableFileSync(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return statSync(file).isFile();
  } catch {
    return false;
  }
}
