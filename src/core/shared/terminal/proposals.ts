/** Commands that are offered to the person, and the quoting of their arguments. */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { TERMINAL_POLICY } from './policy.ts';

const EFFECTS = ['inspect', 'local-write', 'remote-write', 'unknown'] as const;
const RISKS = ['safe', 'careful'] as const;
const QUOTING = [
  'preserve-input-v1',
  'validated-token-v1',
  'posix-single-v1',
  'powershell-single-v1',
  'cmd-safe-token-v1',
  'opaque-v1',
] as const;

export interface TerminalCommandProposal {
  readonly version: 1;
  /** One line, without control characters. */
  readonly command: string;
  readonly effect: (typeof EFFECTS)[number];
  readonly risk: (typeof RISKS)[number];
  /** How its arguments were made safe. */
  readonly quoting: (typeof QUOTING)[number];
}

/** fish quotes as the others do, but reads a backslash inside single quotes. */
export type ShellDialect = 'posix' | 'fish' | 'powershell' | 'cmd';

export interface QuotedArgument {
  readonly text: string;
  readonly quoting: TerminalCommandProposal['quoting'];
}

const member = <T>(set: readonly T[], value: unknown): T | undefined => set.find((known) => known === value);

/** What a provider claims of its command is checked for form, and then not believed. */
export function sanitizeTerminalCommandProposal(
  value: unknown,
  authority: 'trusted-rule' | 'provider' = 'trusted-rule',
): TerminalCommandProposal | undefined {
  if (!isPlainRecord(value) || value['version'] !== 1 || typeof value['command'] !== 'string') return undefined;
  const command = value['command'].trimEnd();
  const effect = member(EFFECTS, value['effect']);
  const risk = member(RISKS, value['risk']);
  const quoting = member(QUOTING, value['quoting']);
  if (command === '' || command.length > TERMINAL_POLICY.assistant.commandChars) return undefined;
  if (/\p{Cc}/u.test(command) || !effect || !risk || !quoting) return undefined;
  return authority === 'provider'
    ? { version: 1, command, effect: 'unknown', risk: 'careful', quoting: 'opaque-v1' }
    : { version: 1, command, effect, risk, quoting };
}

/** By the name of a shell's program; nothing for one whose quoting is not known. */
export function shellDialect(shell: string): ShellDialect | undefined {
  const name = shell.toLowerCase().replace(/\.exe$/, '');
  if (/^(?:ba|z|da|k|a)?sh$/.test(name)) return 'posix';
  if (name === 'pwsh' || name === 'powershell') return 'powershell';
  return name === 'fish' || name === 'cmd' ? name : undefined;
}

/** One argument that the shell takes as it is; nothing where that can't be made sure. */
export function quoteTerminalArgument(value: string, dialect: ShellDialect | undefined): QuotedArgument | undefined {
  if (value === '' || value.includes('\0') || /[\r\n]/.test(value)) return undefined;
  if (dialect === 'posix' || (dialect === 'fish' && !value.includes('\\'))) {
    return { text: `'${value.replaceAll("'", `'"'"'`)}'`, quoting: 'posix-single-v1' };
  }
  if (dialect === 'powershell') {
    // It ends a string at a typographic quote too.
    return { text: `'${value.replace(/['\u2018-\u201B]/g, '$&$&')}'`, quoting: 'powershell-single-v1' };
  }
  return dialect === 'cmd' && /^[\w./:@+=,-]+$/.test(value) ? { text: value, quoting: 'cmd-safe-token-v1' } : undefined;
}
