/*
 * Runs git for a plugin through a given `exec` and ties each run to three lifetimes: the session,
 * the single run and the calling actor. The bound methods share one `run` function, which picks
 * the folder, adds the fixed configuration and environment, and turns a failure to run into an
 * ordinary result. Runs with a request id are kept in a shared map so that a later call can cancel
 * them. Disposing the session ends the open runs and refuses new ones.
 */
import type { NativeExecResult } from '#contracts/plugin-api/native/results.ts';
import { PLUGIN_LANE_CODES } from '#contracts/plugin-api/workers/lanes/limits.ts';
import {
  GIT_EXEC_CONFIG,
  GIT_EXEC_ENVIRONMENT,
  GIT_OPEN_RUN_LIMIT,
  gitExecutionFailure,
  type GitRunResult,
  gitWithoutRoot,
} from '#core/shared/plugin-api/git/runs.ts';
import { binderOf, type PluginMethodBinder } from '../../resources/broker/binder.ts';
import { assertPluginCallCurrent, type PluginCallActor } from '../broker/contract.ts';

interface GitRunOptions {
  readonly timeoutMs?: number;
  readonly stdin?: string;
  readonly env: Readonly<Record<string, string>>;
}

export interface MainGitPorts {
  /** Of the project that the window shows. */
  readonly currentFolder: () => string | undefined;
  readonly exec: (
    actor: PluginCallActor,
    command: string,
    args: readonly string[],
    cwd: string,
    options: GitRunOptions,
    requestId?: string,
  ) => Promise<NativeExecResult>;
}

function aborted(message: string): DOMException {
  return new DOMException(message, 'AbortError');
}

/** The git runs of one plugin generation, started by the host without its window. */
export function createPluginMainGitSession({ currentFolder, exec }: MainGitPorts): {
  readonly bind: PluginMethodBinder;
  dispose(): void;
} {
  // An aborted controller can't be reset, so a disposed session stays closed and a new generation
  // needs a new session.
  const generation = new AbortController();
  // Holds only runs that came with a request id. Others can't be cancelled by id and don't count
  // towards the limit.
  const running = new Map<string, AbortController>();

  async function run(
    actor: PluginCallActor,
    args: readonly string[],
    folder: string | undefined,
    options: Omit<GitRunOptions, 'env'>,
    requestId?: string,
  ): Promise<GitRunResult> {
    assertPluginCallCurrent(actor);
    generation.signal.throwIfAborted();
    // Both null and undefined fall back to the current folder. With neither there, the answer is a
    // result and not an error.
    const cwd = folder ?? currentFolder();
    if (cwd === undefined) return gitWithoutRoot();
    const own = new AbortController();
    if (requestId !== undefined) {
      // An id that is still open is refused, not replaced, because replacing it would leave the
      // first run beyond the reach of `git.cancel`.
      if (running.has(requestId) || running.size >= GIT_OPEN_RUN_LIMIT) {
        throw Object.assign(new Error(PLUGIN_LANE_CODES.queueExhausted), { code: PLUGIN_LANE_CODES.queueExhausted });
      }
      running.set(requestId, own);
    }
    // The first of the three to abort gives the combined signal its reason, and that reason is
    // what the caller gets to see.
    const signal = AbortSignal.any([generation.signal, own.signal, actor.signal]);
    const assertCurrent = (): void => {
      actor.assertCurrent();
      signal.throwIfAborted();
    };
    try {
      // Hands `exec` an actor whose signal and check also cover the session and this run, so it
      // needs to know nothing about either.
      const control: PluginCallActor = { ...actor, signal, assertCurrent };
      const command = [...GIT_EXEC_CONFIG, ...args];
      const result = await exec(control, 'git', command, cwd, { ...options, env: GIT_EXEC_ENVIRONMENT }, requestId);
      assertPluginCallCurrent(actor);
      const { code, stdout, stderr } = result;
      return { code, stdout, stderr };
    } catch (error) {
      // The order matters: a cancelled run must reject with its reason, so that is checked before
      // other errors become a failed result. Without it a cancellation could look like git
      // failing.
      signal.throwIfAborted();
      if (error instanceof Error && error.name === 'AbortError') throw error;
      return gitExecutionFailure(error);
    } finally {
      // Removes the entry only if it is still this run's own, since disposal may have cleared the
      // map already.
      if (requestId !== undefined && running.get(requestId) === own) running.delete(requestId);
    }
  }

  return {
    bind: binderOf({
      'git.run'(actor, [args, options, requestId]) {
        const { cwd, timeoutMs, stdin } = options ?? {};
        // Only undefined leaves an option out, so a timeout of 0 and an empty stdin are passed on.
        const given = { ...(timeoutMs !== undefined && { timeoutMs }), ...(stdin !== undefined && { stdin }) };
        return run(actor, args, cwd, given, requestId);
      },
      'git.cancel'(_actor, [requestId]) {
        // An unknown or finished id does nothing. The entry stays until the run has really ended,
        // so the id can't be used again straight away.
        running.get(requestId)?.abort(aborted('Git command was cancelled'));
      },
      // Git ends the address with a line break, which `trim` removes. A non-zero code, as for a
      // remote that doesn't exist, gives null.
      async 'git.remoteUrl'(actor, [name, folder]) {
        const args = ['remote', 'get-url', name ?? 'origin'];
        const { code, stdout } = await run(actor, args, folder ?? undefined, {});
        return code === 0 ? stdout.trim() : null;
      },
    }),
    dispose() {
      // Runs without an id end too, because they listen to this signal and not to the map.
      generation.abort(aborted('The plugin was deactivated'));
      running.clear();
    },
  };
}
