/** What every git run for a plugin has in common, whether the window or the host starts it. */
import { pluginErrorText } from '../workers/error-text.ts';

export interface GitRunResult {
  readonly code: number;
  readonly stdout: string;
  readonly stderr: string;
}

/** Cancellable runs of one plugin at once. */
export const GIT_OPEN_RUN_LIMIT = 16;

/** Output that can be parsed, and no watcher program of the repository's choosing. */
export const GIT_EXEC_CONFIG: readonly string[] = Object.freeze(
  ['core.quotepath=false', 'color.ui=false', 'core.fsmonitor=false'].flatMap((setting) => ['-c', setting]),
);

/** Nobody is there to answer a prompt, and a read must not take the lock from the person's own git. */
export const GIT_EXEC_ENVIRONMENT: Readonly<Record<string, string>> = Object.freeze({
  GIT_TERMINAL_PROMPT: '0',
  GIT_OPTIONAL_LOCKS: '0',
  LC_ALL: 'C',
});

export function gitWithoutRoot(): GitRunResult {
  return { code: -1, stdout: '', stderr: 'No folder is open' };
}

export function gitExecutionFailure(error: unknown): GitRunResult {
  return { code: -1, stdout: '', stderr: pluginErrorText(error) };
}
