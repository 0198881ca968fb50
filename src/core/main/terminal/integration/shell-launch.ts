import { homedir } from 'node:os';
import path from 'node:path';
import type { Environment } from '../../platform/process/environment.ts';
import type { ShellStart } from '../pty/contract.ts';

export type ShellKind = 'bash' | 'zsh' | 'fish' | 'powershell';

export interface ShellIntegrationResources {
  /** The verified directory of the scripts. */
  readonly root: string;
  readonly zshDirectory: string | null;
}

const KINDS = new Map<string, ShellKind>([
  ['bash', 'bash'],
  ['zsh', 'zsh'],
  ['fish', 'fish'],
  ['pwsh', 'powershell'],
  ['powershell', 'powershell'],
]);

/** What steers the scripts. One that a launch or an outer terminal has set would steer them wrongly. */
const MARKERS = new Set([
  'VORN_SHELL_INTEGRATION',
  'VORN_SHELL_INTEGRATION_SOURCED',
  'VORN_BASH_LOGIN',
  'VORN_USER_ZDOTDIR',
  'VORN_FISH_LOAD_CONFIG',
  'VORN_POWERSHELL_LOAD_PROFILES',
]);

export function detectShell(command: string): ShellKind | null {
  const name = command.split(/[\\/]/).at(-1) ?? '';
  return KINDS.get(name.toLowerCase().replace(/\.exe$/, '')) ?? null;
}

export function withoutShellIntegrationMarkers(environment: Environment = {}): Environment {
  return Object.fromEntries(
    Object.entries(environment).filter(([name, value]) => typeof value === 'string' && !MARKERS.has(name)),
  );
}

const fishWord = (text: string): string => `'${text.replace(/['\\]/g, '\\$&')}'`;

/** PowerShell ends a string at the typographic single quotes too. */
const powerShellString = (text: string): string => `'${text.replace(/['\u2018-\u201B]/g, '$&$&')}'`;

/** Has a known shell load its script. A launch with arguments of its own is somebody's command, and stays as it is. */
export function shellIntegrationLaunch(
  start: ShellStart,
  { root, zshDirectory }: ShellIntegrationResources,
  hostEnvironment: Environment,
): { readonly launch: ShellStart; readonly integrated: boolean } {
  const clean = { ...start, env: withoutShellIntegrationMarkers(start.env) };
  const rewritten = (args: readonly string[], env: Environment = {}) => ({
    launch: { ...clean, args, env: { ...clean.env, ...env } },
    integrated: true,
  });
  const kind = start.args.length === 0 ? detectShell(start.command) : null;
  if (kind === 'bash') return rewritten(['--init-file', path.join(root, 'vorn.bash')]);
  // Without its own configuration step fish would keep no history, so the script follows the person's files.
  if (kind === 'fish') return rewritten(['--init-command', `source ${fishWord(path.join(root, 'vorn.fish'))}`]);
  if (kind === 'powershell') {
    // As text, since the execution policy may forbid script files.
    const read = `[System.IO.File]::ReadAllText(${powerShellString(path.join(root, 'vorn.ps1'))})`;
    const args = ['-NoProfile', '-NoExit', '-Command', `try { Invoke-Expression (${read}) } catch {}`];
    return rewritten(args, { VORN_POWERSHELL_LOAD_PROFILES: '1' });
  }
  if (kind === null || zshDirectory === null) return { launch: clean, integrated: false };
  const own = [clean.env, hostEnvironment].flatMap((env) => [env['ZDOTDIR'], env['HOME']]).find(Boolean);
  return rewritten([], { ZDOTDIR: zshDirectory, VORN_USER_ZDOTDIR: own ?? homedir() });
}

/** Makes a rewritten launch that of a login shell. bash would then ignore its script, so that reads the profile. */
export function withLoginArguments(start: ShellStart, loginArguments: readonly string[]): ShellStart {
  if (loginArguments.length === 0) return start;
  if (detectShell(start.command) === 'bash') return { ...start, env: { ...start.env, VORN_BASH_LOGIN: '1' } };
  return { ...start, args: [...start.args, ...loginArguments] };
}
