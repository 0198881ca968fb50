import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { basename } from 'node:path';
import { childEnd, closeChildPipes } from '../child-end.ts';
import type { Environment } from '../environment.ts';
import { ANSWER_TIMEOUT_MS, MAX_ANSWER_CHARS } from '../limits.ts';
import { killProcessTree } from '../process-tree.ts';

/** Shells that take these arguments and can run printf and awk. */
const ASKABLE_SHELLS = new Set(['ash', 'bash', 'dash', 'fish', 'ksh', 'mksh', 'sh', 'zsh']);

/** Set while a login shell is asked, so that its start-up files can leave out what only people need. */
export const LOGIN_SHELL_PROBE_ENV = 'VORN_LOGIN_SHELL_PROBE';

/** The application's own variables steer this process, and no child or shell. */
const REFUSED_PREFIX = 'VORN_';

/** What describes the asked shell itself, or its missing terminal, and not the user's settings. */
const SHELL_STATE =
  /^(?:_|AWKLIBPATH|AWKPATH|COLUMNS|LINES|OLDPWD|PPID|PS\d|PWD|SHLVL|TERM|TERM_.*|TTY|WINDOWID|ZDOTDIR|fish_.*)$/;

export interface LoginShellQuestion {
  readonly command: string;
  readonly argv: readonly string[];
}

/** Runs the question and answers what the shell printed, or its beginning when that took too long. */
export type AskLoginShell = (
  question: LoginShellQuestion,
  environment: Environment,
  timeoutMs: number,
) => Promise<string>;

export interface LoginShellProbe {
  readonly environment: Environment;
  readonly platform?: NodeJS.Platform;
  readonly marker?: string;
  readonly ask?: AskLoginShell;
  readonly timeoutMs?: number;
}

/**
 * Asks the user's login shell for its variables. Started from a desktop launcher, the application
 * lacks what only shells set: the directories of version managers, proxies and the like.
 */
export async function probeLoginShellEnvironment(probe: LoginShellProbe): Promise<Environment | undefined> {
  const { environment, platform = process.platform, ask = askLoginShell, timeoutMs = ANSWER_TIMEOUT_MS } = probe;
  if (platform === 'win32' || environment['VORN_E2E'] === '1') return undefined;
  const marker = probe.marker ?? randomBytes(16).toString('hex');
  const question = loginShellQuestion(environment['SHELL'] ?? '', marker);
  if (!question) return undefined;
  try {
    const answer = await ask(question, loginShellQuestionEnvironment(environment), timeoutMs);
    const variables = importableLoginShellEnvironment(parseLoginShellAnswer(answer, marker));
    return Object.keys(variables).length > 0 ? variables : undefined;
  } catch (error) {
    console.warn('[env] the login shell could not be asked, keeping the inherited environment:', error);
    return undefined;
  }
}

export function loginShellQuestion(shell: string, marker: string): LoginShellQuestion | undefined {
  const command = shell.trim();
  if (!ASKABLE_SHELLS.has(basename(command))) return undefined;
  const print = `for (name in ENVIRON) printf "%s=%s%s", name, ENVIRON[name], "${marker}"`;
  return { command, argv: ['-l', '-i', '-c', `printf '%s' '${marker}'; awk 'BEGIN { ${print} }'`] };
}

export function loginShellQuestionEnvironment(environment: Environment): Environment {
  const passed = Object.entries(environment).filter(
    ([name, value]) => value !== undefined && name !== 'ZDOTDIR' && !name.startsWith(REFUSED_PREFIX),
  );
  return { ...Object.fromEntries(passed), [LOGIN_SHELL_PROBE_ENV]: '1' };
}

/**
 * The variables between the markers. What stands before the first is the shell's greeting; what
 * stands after the last is its farewell, or a variable that was cut off.
 */
export function parseLoginShellAnswer(answer: string, marker: string): Environment {
  const variables: Record<string, string> = {};
  for (const piece of answer.split(marker).slice(1, -1)) {
    const [, name, value] = /^([A-Za-z_][A-Za-z0-9_]*)=([^]*)$/.exec(piece) ?? [];
    if (name !== undefined && value !== undefined) variables[name] = value;
  }
  return variables;
}

function importableLoginShellEnvironment(variables: Environment): Environment {
  return Object.fromEntries(
    Object.entries(variables).filter(([name]) => !SHELL_STATE.test(name) && !name.startsWith(REFUSED_PREFIX)),
  );
}

async function askLoginShell(
  { command, argv }: LoginShellQuestion,
  environment: Environment,
  timeoutMs: number,
): Promise<string> {
  const shell = spawn(command, argv, { env: environment, detached: true, stdio: ['ignore', 'pipe', 'ignore'] });
  const end = childEnd(shell);
  const stopped = Promise.withResolvers<void>();
  const stop = (): void => {
    void killProcessTree(shell, 'SIGKILL');
    stopped.resolve();
  };
  const timer = setTimeout(stop, timeoutMs);
  let answer = '';
  shell.stdout.setEncoding('utf8').on('data', (text: string) => {
    answer = (answer + text).slice(0, MAX_ANSWER_CHARS);
    if (answer.length === MAX_ANSWER_CHARS) stop();
  });
  try {
    // A program that the start-up files leave running may hold the output open for ever.
    const outcome = await Promise.race([end, stopped.promise]);
    if (outcome?.error) throw outcome.error;
    return answer;
  } finally {
    clearTimeout(timer);
    closeChildPipes(shell);
  }
}
