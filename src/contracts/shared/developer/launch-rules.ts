import { isPlainRecord } from '../channels/checks.ts';
import {
  MAX_RUN_ARG_CHARS,
  MAX_RUN_ENV_KEY_CHARS,
  MAX_RUN_ENV_KEYS,
  MAX_RUN_ENV_VALUE_CHARS,
  MAX_RUN_PATH_CHARS,
} from './run-limits.ts';

const CONTROL_CHARACTER = /\p{Cc}/u;

/** A name on one line: neither empty nor longer than allowed. */
export function isBoundedName(value: unknown, maxChars: number): value is string {
  return typeof value === 'string' && value !== '' && value.length <= maxChars && !CONTROL_CHARACTER.test(value);
}

/** The name or path of one program. */
export function isExactCommandToken(value: unknown): value is string {
  return isBoundedName(value, MAX_RUN_PATH_CHARS) && value === value.trim();
}

/** One argument of a process, as it gets it. It may be empty. */
export function isExactArgToken(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_RUN_ARG_CHARS && !value.includes('\0');
}

export function isEnvKey(value: string): boolean {
  return value.length <= MAX_RUN_ENV_KEY_CHARS && /^[A-Za-z_]\w*$/.test(value);
}

/** The variables that a configuration sets. */
export function isEnvRecord(value: unknown): value is Record<string, string> {
  if (!isPlainRecord(value)) return false;
  const entries = Object.entries(value);
  const isValue = (each: unknown): boolean => each === '' || isBoundedName(each, MAX_RUN_ENV_VALUE_CHARS);
  return entries.length <= MAX_RUN_ENV_KEYS && entries.every(([key, each]) => isEnvKey(key) && isValue(each));
}

const POWERSHELL_SWITCHES = ['-c', '-command', '-encodedcommand'];
const EVALUATING_SWITCHES: ReadonlyMap<string, readonly string[]> = new Map([
  ['cmd', ['/c', '/k']],
  ['sh', ['-c']],
  ['bash', ['-c']],
  ['zsh', ['-c']],
  ['fish', ['-c']],
  ['powershell', POWERSHELL_SWITCHES],
  ['pwsh', POWERSHELL_SWITCHES],
]);

/** What a program is called on every platform: without its folder and ".exe", in lower case. */
export function programName(command: string): string {
  return (command.split(/[/\\]/).at(-1) ?? '').toLowerCase().replace(/\.exe$/, '');
}

export function isKnownShell(command: string): boolean {
  return EVALUATING_SWITCHES.has(programName(command));
}

/** Whether a launch hands a shell a script in its arguments. */
export function isShellEvaluation(command: string, args: readonly string[]): boolean {
  return EVALUATING_SWITCHES.get(programName(command))?.includes((args[0] ?? '').toLowerCase()) ?? false;
}
