import { existsSync } from 'node:fs';
import { win32 } from 'node:path';
import { type Environment, environmentValue } from './environment.ts';
import { STANDARD_SUFFIXES } from './tools/executable.ts';

/**
 * The files that a command without a suffix can mean on Windows, the best first: an earlier
 * directory before a later one, and in one directory a program before a batch file.
 */
export function* windowsCommandCandidates(command: string, env: Environment): Generator<string, void, void> {
  const listed = (environmentValue(env, 'PATHEXT', 'win32') ?? STANDARD_SUFFIXES).split(';').filter(Boolean);
  const isProgram = (suffix: string): boolean => /^\.(?:exe|com)$/i.test(suffix);
  const suffixes = [...listed.filter(isProgram), ...listed.filter((suffix) => !isProgram(suffix))];
  const isPath = /[\\/]/.test(command);
  const directories = isPath ? [''] : (environmentValue(env, 'PATH', 'win32') ?? '').split(';').filter(Boolean);
  for (const directory of directories) {
    for (const suffix of suffixes) {
      yield directory === '' ? command + suffix : win32.join(directory, command + suffix);
    }
  }
}

export interface CommandOptions {
  readonly platform?: NodeJS.Platform;
  readonly exists?: (file: string) => boolean;
  readonly env?: Environment;
}

/** The first existing file that a command means, or the command unchanged. */
export function resolveProcessCommand(command: string, options: CommandOptions = {}): string {
  const { platform = process.platform, exists = existsSync, env = process.env } = options;
  if (!needsCandidate(command, platform)) return command;
  return windowsCommandCandidates(command, env).find((candidate) => exists(candidate)) ?? command;
}

export function needsCandidate(command: string, platform: NodeJS.Platform): boolean {
  return platform === 'win32' && win32.extname(command) === '';
}
