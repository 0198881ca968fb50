import type { ExecuteProcess } from '../../platform/process/process-execution.ts';
import { REPOSITORY_LOOKUP_MS } from './limits.ts';
import { canonicalRepositoryUrl } from './repository-url.ts';

/** Answers how to find the address of the repository that a folder is a checkout of; null for none. */
export function repositoryLookup(execute: ExecuteProcess): (folder: string) => Promise<string | null> {
  return async (folder) => {
    const { code, stdout } = await execute('git', ['config', '--get', 'remote.origin.url'], {
      cwd: folder,
      timeoutMs: REPOSITORY_LOOKUP_MS,
      env: { ...process.env, GIT_OPTIONAL_LOCKS: '0', GIT_TERMINAL_PROMPT: '0' },
    });
    return code === 0 ? canonicalRepositoryUrl(stdout) : null;
  };
}
