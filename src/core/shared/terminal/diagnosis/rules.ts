/** What the output of a failed command tells. Names from it reach a proposal only quoted or checked. */
import {
  quoteTerminalArgument,
  sanitizeTerminalCommandProposal,
  shellDialect,
  type TerminalCommandProposal,
} from '../proposals.ts';
import { commandName, isGit, isGitPush, knownNames, withCommand, withWord, wordsOf } from './command-line.ts';
import type { DiagnosisInput, RuleHint } from './contract.ts';
import { closest } from './spelling.ts';

/** The exit codes by which shells tell that they found no program, or could not start it. */
export const NOT_FOUND_CODE = 127;
const NOT_EXECUTABLE_CODE = 126;
const MAX_PORT = 65_535;

/**
 * Used when git itself names no similar command. Of equally near names the earlier one here wins,
 * so the order has an effect.
 */
const GIT_SUBCOMMANDS = `add bisect blame branch checkout cherry-pick clean clone commit config diff fetch grep init log
  merge mv pull push rebase reflog remote reset restore revert rm show stash status submodule switch tag worktree`.split(
  /\s+/,
);

/**
 * A hit counts whatever the exit code is. The form of dash, `sh: 1: x: not found`, is not matched
 * here and so depends on code 127.
 */
const NOT_FOUND =
  /command not found|not recognized as an internal or external command|is not recognized as (?:the|a) name of a cmdlet|CommandNotFoundException|^fish: Unknown command: /im;
/**
 * Captures the name twice, before the colon and in quotes; notFound accepts the message just when
 * both agree.
 */
const RUSSIAN_NOT_FOUND =
  /^([^\s:]+)[ \t]*:[ \t]*Термин[ \t]+['"]([^'"\n]+)['"][ \t]+не распознается как имя.*функции,\s*файла сценария.*исполняемой программы\./im;

/** How zsh, fish, bash, dash, cmd and PowerShell name the program that they miss. */
const REPORTED_NAMES = [
  /: command not found: (\S+)/i,
  /^fish: Unknown command: (\S+)/im,
  /(?:^|: )([^\s:]+): command not found$/im,
  /: \d+: ([^\s:]+): not found$/m,
  /^'([^'\n]+)' is not recognized as an internal or external command/im,
  /^([^\s:]+)[ \t]*:.*CommandNotFoundException/im,
];

/**
 * ENOENT is absent because npmError must first see package.json in the output. A code without an
 * entry gives no hint, and the rules for files get their turn.
 */
const NPM_HINTS = new Map<string, RuleHint['key']>([
  ['E404', 'npmNotFound'],
  ['ERESOLVE', 'npmConflict'],
  ['EACCES', 'npmPermission'],
]);

/**
 * Made to be spread into a hint: when the sanitizer refuses the command the result is empty, and
 * the hint goes out without a proposal.
 */
function proposing(
  command: string,
  effect: TerminalCommandProposal['effect'],
  quoting: TerminalCommandProposal['quoting'],
  risk: TerminalCommandProposal['risk'] = 'careful',
): Pick<RuleHint, 'proposal'> {
  const proposal = sanitizeTerminalCommandProposal({ version: 1, command, effect, risk, quoting });
  return proposal ? { proposal } : {};
}

const isSameName = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase();

export function notFound({ command, exitCode, output, known }: DiagnosisInput): RuleHint | undefined {
  const name = commandName(command);
  if (name === undefined) return undefined;
  const names = knownNames(known);
  const [, subject = '', term] = RUSSIAN_NOT_FOUND.exec(output) ?? [];
  const russian = term !== undefined && isSameName(subject, term) ? term : undefined;
  const isExplicit = russian !== undefined || NOT_FOUND.test(output);
  // Code 127 alone is weak proof. If the typed program is among the known names, it may well have
  // started and missed something inside, so no hint is given.
  if (!isExplicit && (exitCode !== NOT_FOUND_CODE || names.some((other) => isSameName(other, name)))) return undefined;

  const reported = REPORTED_NAMES.map((form) => form.exec(output)?.[1]).find(Boolean) ?? russian;
  if (reported !== undefined && !isSameName(reported, name)) return { key: 'notFound', vars: { command: reported } };
  const suggestion = closest(name, names);
  if (suggestion === undefined) return { key: 'notFound', vars: { command: name } };
  // With git known, `gti log` becomes `git log`. The effect stays unknown, as a program's name
  // does not tell what the line will do.
  return {
    key: 'notFoundDidYouMean',
    vars: { command: name, suggestion },
    ...proposing(withCommand(command, suggestion), 'unknown', 'preserve-input-v1'),
  };
}

export function gitSubcommand({ command, output }: DiagnosisInput): RuleHint | undefined {
  const subcommand = /git: '([^'\n]+)' is not a git command/i.exec(output)?.[1];
  const [program, typed] = wordsOf(command);
  // The second word must be the one git complains of, because withWord replaces exactly that
  // place. In `git -C x psuh` it is -C, and the rule gives up rather than overwrite it.
  if (subcommand === undefined || !isGit(program) || typed !== subcommand) return undefined;
  const suggestion =
    /The most similar commands? (?:is|are)\r?\n\s*(\S+)/i.exec(output)?.[1] ?? closest(subcommand, GIT_SUBCOMMANDS);
  // The word may come from the output, so it must begin with a letter or digit, not a dash, and
  // hold nothing that a shell treats specially.
  if (suggestion === undefined || !/^[a-z\d][\w.-]*$/i.test(suggestion)) {
    return { key: 'gitUnknown', vars: { subcommand } };
  }
  const localEffect = ['diff', 'log', 'show', 'status'].includes(suggestion) ? 'inspect' : 'local-write';
  const effect = suggestion === 'push' ? 'remote-write' : localEffect;
  return {
    key: 'gitDidYouMean',
    vars: { subcommand, suggestion },
    ...proposing(withWord(command, 1, suggestion), effect, 'preserve-input-v1'),
  };
}

export function notExecutable({ command, exitCode, output, platform, shell }: DiagnosisInput): RuleHint | undefined {
  // The second is how fish says it.
  if (!/permission denied|exists but is not an executable file/i.test(output)) return undefined;
  const file = /^\s*((?:\.[\\/]|\/)\S+)/.exec(command)?.[1];
  const quoted = file === undefined ? undefined : quoteTerminalArgument(file, shellDialect(shell));
  // chmod is proposed just for a path that the shell could not start. A script that ran and was
  // then denied a file usually ends with a code other than 126 and gets the general hint.
  if (!file || platform === 'win32' || quoted?.quoting !== 'posix-single-v1' || exitCode !== NOT_EXECUTABLE_CODE) {
    return { key: 'permissionDenied' };
  }
  return {
    key: 'notExecutable',
    vars: { file },
    ...proposing(`chmod +x ${quoted.text}`, 'local-write', quoted.quoting),
  };
}

const PORT_IN_USE =
  /EADDRINUSE|AddrInUse|address (?:is )?already in use|port \d+ (?:is|was) already in use|is port \d+ in use\?|already running on port \d+|port is already (?:allocated|in use)|connection in use: |only one usage of each socket address/i;
/** Times, error codes, places in sources and addresses hold numbers that are no ports. */
const NO_PORT =
  /\b\d\d:\d\d:\d\d\b|\b(?:errno|error|code|line)[^\w\n]{0,3}\d+\b|\.(?:c|cc|cpp|go|js|mjs|pl|py|rb|rs|ts)(?::\d+)+|\b\d{1,3}(?:\.\d{1,3}){3}\b/gi;
const STACK_FRAME = /^[ \t]+(?:at|from|File) .*$|^[ \t]+\S+\.go:\d+.*$/gm;

const lastOf = (text: string, form: RegExp) => [...text.matchAll(form)].at(-1)?.[1];
// The last is how Python writes an address.
const explicitPort = (text: string) => lastOf(text, /(?:port:?[ \t]+|:|', )(\d{2,5})\b/gi);
const anyPort = (text: string) => explicitPort(text) ?? lastOf(text, /\b(\d{2,5})\b/g);

/** The last program that a line starts, without what reads its output. Quotes are left out. */
const lastProgram = (line: string) =>
  line
    .replaceAll(/(?:^|\s)#.*|["'()]/g, '')
    .split(/&&|[;\n]/)
    .findLast((part) => part.trim() !== '')
    ?.split(/[|&]/, 1)[0] ?? '';

/** The port that a program is asked for, most certain form first. A number behind any other option is something else. */
const askedPort = (program: string) =>
  lastOf(program, /(?:port|listen)[= \t]+(\d{2,5})\b/gi) ??
  lastOf(program, /(?:^|\s)-[a-z]*p[= \t]*(\d{2,5})\b/g) ??
  lastOf(program, /:(\d{2,5})(?![\w:.])/g) ??
  lastOf(program, /(?<!(?:^|\s)-(?!l\s)\S*)\s(\d{2,5})(?!\S)/g);

export function portInUse({ command, output, platform }: DiagnosisInput): RuleHint | undefined {
  const at = output.search(PORT_IN_USE);
  if (at < 0) return undefined;
  // In `2026/12/29 10:11:12 listen tcp :8083: bind: address already in use` the port stands before
  // the match. The time is removed here, and explicitPort passes over 2026, which has no colon or
  // `port` ahead of it.
  const lineBefore = output.slice(output.lastIndexOf('\n', at) + 1, at).replace(NO_PORT, '');
  // Frames go first: NO_PORT would cut the `.go:12` by which STACK_FRAME knows a Go frame.
  const rest = output.slice(at).replace(STACK_FRAME, '').replace(NO_PORT, '');
  // From most to least certain: the line from the match on, what precedes the match on it, marked
  // numbers further down, the command, and last a bare number further down.
  const port =
    anyPort(rest.split('\n', 1)[0]!) ??
    explicitPort(lineBefore) ??
    explicitPort(rest) ??
    askedPort(lastProgram(command)) ??
    anyPort(rest);
  if (port === undefined || Number(port) > MAX_PORT) return { key: 'portInUse' };
  // The patterns let just two to five digits through as `port`, so it needs no quoting.
  const lookUp = platform === 'win32' ? `netstat -ano | findstr :${port}` : `lsof -i :${port}`;
  return { key: 'portInUseWho', vars: { port }, ...proposing(lookUp, 'inspect', 'validated-token-v1', 'safe') };
}

export function noUpstream({ command, output, shell }: DiagnosisInput): RuleHint | undefined {
  const [, remote, branch] = /git push --set-upstream (\S+) (\S+)/.exec(output) ?? [];
  if (!isGitPush(command) || remote === undefined || branch === undefined) return undefined;
  const hint = { key: 'noUpstream', vars: { branch } } as const;
  // Quoting does not stop git from reading `-f` as an option, so a word with a leading dash gets
  // no proposal. Neither does one that cannot be quoted for this shell.
  const [to, what] = [remote, branch].map((word) =>
    word.startsWith('-') ? undefined : quoteTerminalArgument(word, shellDialect(shell)),
  );
  if (!to || !what) return hint;
  return { ...hint, ...proposing(`git push --set-upstream ${to.text} ${what.text}`, 'remote-write', to.quoting) };
}

export function npmError({ output }: DiagnosisInput): RuleHint | undefined {
  const code = /npm (?:ERR!|error) code (\w+)/.exec(output)?.[1] ?? '';
  // An ENOENT about another file yields undefined, which lets missingFile try to name that file.
  const key = code === 'ENOENT' && /package\.json/i.test(output) ? 'npmNoPackageJson' : NPM_HINTS.get(code);
  return key && { key };
}

export function missingFile({ output }: DiagnosisInput): RuleHint | undefined {
  if (!/ENOENT|no such file or directory|cannot find the path|Не удается найти/i.test(output)) return undefined;
  // The first form takes a quoted path that follows ENOENT within 1024 characters, the second a
  // name right after the message. That name may begin with a dot if more follows, so `.env` passes
  // and a lone full stop does not.
  const [, quoted, trailing] =
    /ENOENT[^']{0,1024}'([^'\n]+)'|no such file or directory:?[ \t]*'?([^'\s(,.:][^'\n]*|\.[^'\n]+)'?$/im.exec(
      output,
    ) ?? [];
  const file = (quoted ?? trailing)?.trim();
  return file ? { key: 'missingFileNamed', vars: { file } } : { key: 'missingFile' };
}
