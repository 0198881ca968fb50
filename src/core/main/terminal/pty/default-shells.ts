import { basename } from 'node:path';
import { type Environment, environmentValue } from '../../platform/process/environment.ts';

/** Says where a command's program is, or null; for an absolute path, whether it exists. */
export type ShellLookup = (command: string) => string | null;

/** The shells to try for a launch without a command, the best first. */
export function defaultShellCandidates(
  platform: NodeJS.Platform,
  lookup: ShellLookup,
  environment: Environment,
): readonly string[] {
  if (platform === 'win32') {
    const found = ['pwsh', 'powershell'].flatMap((command) => lookup(command) ?? []);
    return [...new Set([...found, environmentValue(environment, 'COMSPEC', platform) || 'cmd.exe'])];
  }
  // The person's shell may have been uninstalled since; without the last one no terminal would open.
  const own = environment['SHELL'];
  if (own) return [...new Set([own, '/bin/sh'])];
  if (platform === 'darwin') return ['/bin/zsh', '/bin/sh'];
  return [...['/bin/bash', '/bin/zsh'].filter((shell) => lookup(shell) !== null), '/bin/sh'];
}

/** Terminals on macOS start login shells: their start-up files count on it. Elsewhere the session has read them. */
export function loginArguments(command: string, platform: NodeJS.Platform): readonly string[] {
  const takesIt = /^(?:bash|fish|ksh|sh|zsh)$/.test(basename(command));
  return platform === 'darwin' && takesIt ? ['-l'] : [];
}
