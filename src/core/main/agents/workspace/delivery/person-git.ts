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

/** `find` answers git's absolute path: by its name alone, Windows would first look into the project. */
export function personGit(
  find: () => string | null,
  environment: () => Environment,
  spawn: SpawnProcess = spawnDirectly,
): PersonGit {
  return {
    async run(args, options) {
      const executable = find();
      if (executable === null) throw new Error('git is not installed');
      return await runGitForBytes({ executable, platform: process.platform, spawn }, args, {
        maxBytes: MAX_OUTPUT_BYTES,
        timeoutMs: TIMEOUT_MS,
        ...options,
        env: { ...environment(), ...options.env, GIT_TERMINAL_PROMPT: '0' },
      });
    },
  };
}
