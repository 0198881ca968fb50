import type { Environment } from '../../../platform/process/environment.ts';
import { spawnDirectly, type SpawnProcess } from '../../../platform/process/supervised-child.ts';
import { runGitForBytes } from '../../../platform/process/tools/snapshot-git.ts';

const MAX_OUTPUT_BYTES = 4 * 1024 * 1024;
const TIMEOUT_MS = 30_000;

export interface PersonGitRunOptions {
  readonly cwd: string;
  /** Added to the person's. */
  readonly env?: Environment;
  readonly timeoutMs?: number;
  readonly maxBytes?: number;
}

/** Git as the person has set it up: who they are, and how they reach their remotes. It never asks in a terminal. */
export interface PersonGit {
  /** Answers the standard output, and fails when git does. */
  run(args: readonly string[], options: PersonGitRunOptions): Promise<Uint8Array>;
}

export function personGit(
  executable: string,
  environment: () => Environment,
  spawn: SpawnProcess = spawnDirectly,
): PersonGit {
  const program = { executable, platform: process.platform, spawn };
  return {
    run: (args, options) =>
      runGitForBytes(program, args, {
        maxBytes: MAX_OUTPUT_BYTES,
        timeoutMs: TIMEOUT_MS,
        ...options,
        env: { ...environment(), ...options.env, GIT_TERMINAL_PROMPT: '0' },
      }),
  };
}
