import { spawn } from 'node:child_process';

/** A program that still runs after this long has taken the task over, such as a browser that xdg-open became. */
const HANDED_OVER_MS = 5_000;

export interface ProgramOptions {
  readonly environment?: NodeJS.ProcessEnv;
  /** For Windows programs that read their command line by rules of their own. */
  readonly verbatim?: boolean;
  /** How long to wait for the end before the task counts as taken over. */
  readonly patienceMs?: number;
}

/**
 * Starts a program of the operating system, without a shell. Answers its exit status, or null when it has taken the
 * task over and runs on, also after this application. Rejects when there is no such program.
 */
export function runProgram(
  program: string,
  parameters: readonly string[],
  { environment, verbatim = false, patienceMs = HANDED_OVER_MS }: ProgramOptions = {},
): Promise<number | null> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, parameters, {
      detached: process.platform !== 'win32',
      // No pipe: a browser started this way would end when it writes to a closed one.
      stdio: 'ignore',
      env: { ...process.env, ...environment },
      windowsVerbatimArguments: verbatim,
      windowsHide: true,
    });
    child.unref();
    const timer = setTimeout(() => resolve(null), patienceMs);
    child.once('error', (error) => {
      clearTimeout(timer);
      reject(error);
    });
    child.once('exit', (status) => {
      clearTimeout(timer);
      resolve(status ?? 1);
    });
  });
}
