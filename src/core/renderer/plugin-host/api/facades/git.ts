/*
 * Runs git commands through the host for one plugin and turns what happens into results. A call to
 * `run` settles the working folder and passes to `execute`, which puts the shared config arguments
 * in front, adds the shared environment and, when a signal is given, ties the host run to it by a
 * request id. The two lookups go through `run` as well and reduce its result to trimmed text or
 * null.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import {
  GIT_EXEC_CONFIG,
  GIT_EXEC_ENVIRONMENT,
  gitExecutionFailure,
  gitWithoutRoot,
  type GitRunResult,
} from '#core/shared/plugin-api/git/runs.ts';
import { endQuietly, presentMembers, type Refuse } from './contract.ts';

export interface GitRunOptions {
  readonly cwd?: string | undefined;
  readonly timeoutMs?: number | undefined;
  readonly stdin?: string | undefined;
  readonly signal?: AbortSignal | undefined;
}

export interface GitFacade {
  /** Fails only when it was cancelled; whatever else goes wrong is a result with a failing code. */
  run(args: readonly string[], options?: GitRunOptions): Promise<GitRunResult>;
  repoRoot(cwd?: string): Promise<string | null>;
  remoteUrl(name?: string, cwd?: string): Promise<string | null>;
}

export interface GitInternals {
  readonly api: Pick<HostApi, 'exec' | 'execCancel'>;
  currentFolder(): string | undefined;
}

/**
 * Shared by every facade made in this page. It keeps request ids apart when two runs of one plugin
 * start in the same millisecond.
 */
let cancellableRuns = 0;

function assertNotAborted(signal: AbortSignal): void {
  if (!signal.aborted) return;
  throw signal.reason instanceof Error ? signal.reason : new DOMException('Git cancelled', 'AbortError');
}

export function createGitFacade(
  pluginId: string,
  principal: PluginPrincipal,
  trusted: boolean,
  refuse: Refuse,
  internals: GitInternals,
): GitFacade {
  const { api } = internals;

  async function execute(args: readonly string[], cwd: string, options: GitRunOptions): Promise<GitRunResult> {
    const { signal } = options;
    const wire = { ...presentMembers(options, ['timeoutMs', 'stdin']), env: { ...GIT_EXEC_ENVIRONMENT } };
    const call = ['git', [...GIT_EXEC_CONFIG, ...args], cwd, wire, principal] as const;
    if (!signal) return api.exec(...call);
    // A signal that has already aborted fires no further `abort` event, so the listener below
    // would never cancel the run.
    assertNotAborted(signal);
    const requestId = `${pluginId}-git-${++cancellableRuns}-${Date.now()}`;
    const cancel = (): void => void endQuietly(() => api.execCancel(requestId, principal));
    signal.addEventListener('abort', cancel, { once: true });
    try {
      const result = await api.exec(...call, requestId);
      // The host may still answer normally after a cancel. This second check makes the caller see
      // the cancellation instead of that result.
      assertNotAborted(signal);
      return result;
    } finally {
      // A signal may outlive many runs, and without this each finished run would leave its
      // listener on it.
      signal.removeEventListener('abort', cancel);
    }
  }

  const run: GitFacade['run'] = async (args, options = {}) => {
    if (!trusted) refuse();
    const cwd = options.cwd ?? internals.currentFolder();
    // With no folder given and none open, the host is not called. An empty string counts as a
    // given folder.
    if (cwd === undefined) return gitWithoutRoot();
    try {
      // The `await` keeps a rejection inside this `try`; a bare return would let it past the
      // `catch`.
      return await execute(args, cwd, options);
    } catch (error) {
      if (error instanceof Error && error.name === 'AbortError') throw error;
      return gitExecutionFailure(error);
    }
  };

  async function lineOf(args: readonly string[], cwd: string | undefined): Promise<string | null> {
    const { code, stdout } = await run(args, { cwd });
    // Output "/work/app\n" with code 0 gives "/work/app", and a failing code gives null. A
    // successful command that prints nothing gives an empty string, not null.
    return code === 0 ? stdout.trim() : null;
  }

  return {
    run,
    repoRoot: (cwd) => lineOf(['rev-parse', '--show-toplevel'], cwd),
    remoteUrl: (name = 'origin', cwd) => lineOf(['remote', 'get-url', name], cwd),
  };
}
