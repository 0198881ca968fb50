/*
 * Runs git commands for a plugin's worker through a git facade, and lets the worker cancel by
 * request id what it cannot reach with a signal of its own. A run with an id has an abort
 * controller in a shared map from its start until it settles or is aborted. Disposal aborts what
 * is in the map and refuses later calls.
 */
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { GIT_OPEN_RUN_LIMIT, type GitRunResult } from '#core/shared/plugin-api/git/runs.ts';
import { presentMembers, refusing } from '../../api/facades/contract.ts';
import { createGitFacade, type GitFacade, type GitInternals, type GitRunOptions } from '../../api/facades/git.ts';
import { PLUGIN_NOT_RUNNING } from '../worker-link.ts';

export interface WorkerRepositoryOptions {
  readonly pluginId: string;
  readonly principal: PluginPrincipal;
  readonly internals: GitInternals;
}

/** The git runs of one plugin generation. */
export class WorkerRepositoryBridge {
  /**
   * Keyed by request id. Its size is also the number of runs that count towards the limit.
   */
  readonly #running = new Map<string, AbortController>();
  readonly #git: GitFacade;
  #disposed = false;

  constructor({ pluginId, principal, internals }: WorkerRepositoryOptions) {
    const refuse = refusing('Repository access serves product-trusted packages only');
    this.#git = createGitFacade(pluginId, principal, true, refuse, internals);
  }

  /** Without a request id the run is neither counted nor cancellable. */
  async run(args: readonly string[], options?: GitRunOptions | null, requestId?: string): Promise<GitRunResult> {
    if (this.#disposed) throw new Error(PLUGIN_NOT_RUNNING);
    // A worker may send null for no options. The signal is not among the members taken over, as
    // the bridge sets its own.
    const given = presentMembers(options ?? {}, ['cwd', 'timeoutMs', 'stdin']);
    const { code, stdout, stderr } = await (requestId === undefined
      ? this.#git.run(args, given)
      : this.#runCancellable(args, given, requestId));
    return { code, stdout, stderr };
  }

  /**
   * An id that is unknown or already finished is ignored.
   */
  cancel(requestId: string): void {
    this.#abort(requestId, 'Git command was cancelled');
  }

  async remoteUrl(name?: string | null, cwd?: string | null): Promise<string | null> {
    if (this.#disposed) throw new Error(PLUGIN_NOT_RUNNING);
    return this.#git.remoteUrl(name ?? undefined, cwd ?? undefined);
  }

  /**
   * The flag is set first, so no new run can start. Deleting entries while walking a Map's keys is
   * well defined.
   */
  dispose(): void {
    this.#disposed = true;
    for (const requestId of this.#running.keys()) this.#abort(requestId, 'The plugin was deactivated');
  }

  async #runCancellable(args: readonly string[], options: GitRunOptions, requestId: string): Promise<GitRunResult> {
    if (this.#running.size >= GIT_OPEN_RUN_LIMIT) {
      throw new Error(`Too many git commands are running at once (limit ${GIT_OPEN_RUN_LIMIT})`);
    }
    const controller = new AbortController();
    this.#running.set(requestId, controller);
    try {
      return await this.#git.run(args, { ...options, signal: controller.signal });
    } finally {
      // After a cancel the same id may already belong to a newer run. Without this comparison the
      // older run would remove the newer one's controller on its way out, and that run could no
      // longer be cancelled.
      if (this.#running.get(requestId) === controller) this.#running.delete(requestId);
    }
  }

  #abort(requestId: string, reason: string): void {
    // Deleting at once frees the place before the aborted run has settled.
    this.#running.get(requestId)?.abort(new DOMException(reason, 'AbortError'));
    this.#running.delete(requestId);
  }
}
