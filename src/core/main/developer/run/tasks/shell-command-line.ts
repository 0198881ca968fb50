import { programName } from '#contracts/shared/developer/launch-rules.ts';
import type { TaskCommandValue, TaskQuoting, TaskShell } from '#contracts/shared/developer/tasks.ts';
import type { PlaceValue, TaskVariable } from '#core/shared/developer/tasks/task-variables.ts';

export type TaskShellKind = 'posix' | 'powershell' | 'cmd';

/** How the variables of a command line get their values. */
export interface ShellVariables {
  readonly substitute: (text: string, place?: PlaceValue) => string;
  /** Whether a value in a bare command is one word whatever it holds, as a path is; others may be several. */
  readonly isOneWord: (variable: TaskVariable) => boolean;
}

interface ShellRules {
  readonly special: RegExp;
  readonly escape: string;
  /** A value between single quotes; `cmd` has none. */
  readonly inSingle?: (value: string) => string;
  readonly inDouble: (value: string) => string;
  readonly doubleQuote: string;
}

const RULES: Readonly<Record<TaskShellKind, ShellRules>> = {
  posix: {
    special: /[^\p{L}\p{N}_@%+=:,./-]/gu,
    escape: '\\',
    // A backslash too stands outside the quotes: inside them fish would read it as an escape.
    inSingle: (value) => value.replace(/['\\]/g, String.raw`'\$&'`),
    inDouble: (value) => value.replace(/["$`\\]/g, String.raw`\$&`),
    doubleQuote: String.raw`\"`,
  },
  powershell: {
    special: /[^\p{L}\p{N}_+=:./\\-]/gu,
    escape: '`',
    // It takes typographic quotes for plain ones.
    inSingle: (value) => value.replace(/['‘’‚‛]/g, '$&$&'),
    inDouble: (value) => value.replace(/["“”„$`]/g, '`$&'),
    doubleQuote: '`"',
  },
  cmd: {
    special: /[^\p{L}\p{N}_@+:./\\-]/gu,
    escape: '^',
    // A percent sign can be escaped only outside the quotes.
    inDouble: (value) => value.replaceAll('"', '""').replaceAll('%', '"^%"'),
    doubleQuote: '""',
  },
};

const NO_VARIABLES: ShellVariables = { substitute: (text) => text, isOneWord: () => true };

export function taskShellKind(executable: string): TaskShellKind {
  const name = programName(executable);
  return name === 'cmd' ? 'cmd' : name === 'pwsh' || name === 'powershell' ? 'powershell' : 'posix';
}

/** The arguments that hand a shell one command line. */
export function taskShellArguments({ executable, args }: TaskShell, commandLine: string): string[] {
  const switches = { posix: ['-c'], powershell: ['-Command'], cmd: ['/d', '/s', '/c'] }[taskShellKind(executable)];
  const endsWithOwn = /^(?:-[a-z]{0,2}c|-command|\/c)$/i.test(args.at(-1) ?? '');
  return [...args, ...(endsWithOwn ? [] : switches), commandLine];
}

/**
 * A command that stands alone is the line as it is written; else each value is one word. What a variable puts into a
 * word is never read by the shell, whatever quotes the task wrote around it.
 */
export function buildTaskShellCommandLine(
  command: TaskCommandValue,
  args: readonly TaskCommandValue[],
  kind: TaskShellKind,
  variables = NO_VARIABLES,
): string {
  if (args.length === 0 && command.quoting === null) {
    const literally = literallyIn(command.value, kind);
    return variables.substitute(command.value, (value, variable, offset) =>
      variables.isOneWord(variable) ? literally(value, variable, offset) : value,
    );
  }
  const line = [command, ...args].map((each) => wordOf(each, kind, variables)).join(' ');
  return kind === 'powershell' && /^["']/.test(line) ? `& ${line}` : line;
}

export function quoteTaskShellValue(value: string, quoting: TaskQuoting | null, kind: TaskShellKind): string {
  const { special, escape, inSingle, inDouble, doubleQuote } = RULES[kind];
  if (quoting === 'weak') return `"${value.replaceAll('"', doubleQuote)}"`;
  // An escaped line break would join two lines.
  if (quoting === 'escape' && /^[^\r\n]+$/.test(value)) return value.replace(special, (each) => escape + each);
  if (quoting === null && (isPlain(value, kind) || isAlreadyQuoted(value, kind))) return value;
  return inSingle ? `'${inSingle(value)}'` : `"${inDouble(value)}"`;
}

function wordOf({ value, quoting }: TaskCommandValue, kind: TaskShellKind, { substitute }: ShellVariables): string {
  if (quoting === 'weak' || (quoting === null && isAlreadyQuoted(value, kind))) {
    const quoted = quoteTaskShellValue(value, quoting, kind);
    return substitute(quoted, literallyIn(quoted, kind));
  }
  return quoteLiteral(substitute(value), quoting, kind);
}

/** For a text whose own quotes, if it has any, are part of it. */
function quoteLiteral(value: string, quoting: TaskQuoting | null, kind: TaskShellKind): string {
  return quoteTaskShellValue(value, quoting ?? (isPlain(value, kind) ? null : 'strong'), kind);
}

function isPlain(value: string, kind: TaskShellKind): boolean {
  return value !== '' && value.search(RULES[kind].special) === -1;
}

function isAlreadyQuoted(value: string, kind: TaskShellKind): boolean {
  return /^"[^"]*"$/.test(value) || (RULES[kind].inSingle !== undefined && /^'[^']*'$/.test(value));
}

/** Makes each value literal for the quotes that are open where it lands in a written text. */
function literallyIn(written: string, kind: TaskShellKind): PlaceValue {
  const { escape, inSingle, inDouble } = RULES[kind];
  return (value, _variable, offset) => {
    let open: string | undefined;
    for (let index = 0; index < offset; index += 1) {
      const character = written[index];
      if (character === escape && open !== (inSingle ? "'" : '"')) index += 1;
      else if (character === open) open = undefined;
      else if (character === '"' || (character === "'" && inSingle)) open ??= character;
    }
    if (open === undefined) return quoteLiteral(value, null, kind);
    return open === "'" && inSingle ? inSingle(value) : inDouble(value);
  };
}
