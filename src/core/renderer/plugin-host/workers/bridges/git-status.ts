/** The changed paths that a plugin reports, on their way to the explorer's colours. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import {
  assertGitStatusProjectionAppend,
  type GitStatusPaths,
  type GitStatusProjectionPage,
} from '#contracts/plugin-api/workers/argument-primitives/git-status.ts';
import type { PluginMethodArguments } from '#contracts/plugin-api/workers/methods/table.ts';
import { PLUGIN_WORKER_METHOD_POLICY } from '#contracts/plugin-api/workers/methods/table.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { PluginBrokerHost } from '../broker/broker-host.ts';
import type { BrokerEffect } from '../broker/contract.ts';
import { PLUGIN_NOT_RUNNING } from '../worker-link.ts';

export interface GitStatusPorts {
  resolve(root: PluginRef): Promise<string>;
  folders(): readonly string[];
  assertCurrent(): void;
  publish(status: GitStatusPaths): void;
}

/**
 * The pages of one sequence so far, for one root. `bytes` is the running size, undefined before
 * the first page.
 */
interface Assembly extends GitStatusPaths {
  readonly sequence: number;
  readonly bytes: number | undefined;
}

const NO_PATHS: GitStatusPaths = { modified: [], added: [] };
/** Where a status that is not one root's is kept. */
const WHOLE = '';

/**
 * Makes paths absolute under their root and drops those that name the root itself or contain `..`,
 * even where they would lead back inside. Under `/p`, `./dir/` becomes `/p/dir` and `a/../b` is
 * left out. A root that doesn't start with `/` takes both slashes as separators.
 */
function locate(root: string, paths: readonly string[]): string[] {
  const separator = root.startsWith('/') ? '/' : '\\';
  const base = root.endsWith(separator) ? root : root + separator;
  return paths.flatMap((path) => {
    const segments = path.split(separator === '/' ? '/' : /[\\/]/).filter((name) => name !== '' && name !== '.');
    return segments.length === 0 || segments.includes('..') ? [] : [base + segments.join(separator)];
  });
}

/** The explorer keeps a root's old colours until the last page of its new status has come. */
export function createGitStatusProjectionReceiver(ports: GitStatusPorts) {
  const assemblies = new Map<string, Assembly>();
  const shown = new Map<string, GitStatusPaths>();
  // The tail of the queue: each `receive` starts when the one before has settled.
  let turn: Promise<unknown> = Promise.resolve();
  let isDisposed = false;

  function show(root: string, paths: GitStatusPaths): void {
    shown.set(root, paths);
    const folders = ports.folders();
    // A folder that has left the window loses its colours here, with the next status shown. The
    // whole status has no folder and is kept.
    for (const known of shown.keys()) if (known !== WHOLE && !folders.includes(known)) shown.delete(known);
    const all = [...shown.values()];
    // Each publication carries the paths of every kept root, not just of the one that changed.
    ports.publish({ modified: all.flatMap(({ modified }) => modified), added: all.flatMap(({ added }) => added) });
  }

  // Answers the complete status on the final page, and null while pages are missing or when the
  // page is outdated or a cancellation.
  function assemble(root: string, paths: GitStatusPaths, page: GitStatusProjectionPage): GitStatusPaths | null {
    const { sequence } = page;
    const held = assemblies.get(root);
    if (held && sequence < held.sequence) return null;
    // Taken out before the checks, so a page that throws leaves nothing half assembled and the
    // status has to start again at offset 0.
    assemblies.delete(root);
    if ('cancel' in page) return null;
    const prior = held?.sequence === sequence ? held : { ...NO_PATHS, bytes: undefined };
    // The offset counts both lists together: after two modified paths and one added, the next page
    // must say 3.
    if (page.offset !== prior.modified.length + prior.added.length) {
      throw new Error('plugin_git_status_projection_order: a page does not follow the one before');
    }
    const bytes = assertGitStatusProjectionAppend(root, prior, paths, prior.bytes);
    const whole = { modified: prior.modified.concat(paths.modified), added: prior.added.concat(paths.added) };
    if (page.final) return whole;
    assemblies.set(root, { ...whole, sequence, bytes });
    return null;
  }

  function assertCurrent(): void {
    if (isDisposed) throw new Error(PLUGIN_NOT_RUNNING);
    ports.assertCurrent();
  }

  return {
    replace(status: GitStatusPaths): void {
      assertCurrent();
      // Takes effect at once, without waiting for the calls that `receive` has queued.
      assemblies.clear();
      shown.clear();
      show(WHOLE, status);
    },
    /** True when the explorer now shows it. Calls are taken in their order, however fast each root resolves. */
    receive(root: PluginRef, paths: GitStatusPaths, page?: GitStatusProjectionPage, effect?: BrokerEffect) {
      const answer = turn.then(async () => {
        const location = await ports.resolve(root);
        // Resolving the root takes time, so cancellation, disposal and the window's folders are
        // checked after it and not before.
        effect?.signal.throwIfAborted();
        assertCurrent();
        if (!ports.folders().includes(location)) return false;
        // A status without pages supersedes one that is still being assembled for the same root.
        if (!page) assemblies.delete(location);
        const whole = page ? assemble(location, paths, page) : paths;
        if (whole) show(location, { modified: locate(location, whole.modified), added: locate(location, whole.added) });
        return whole !== null;
      });
      // The queue swallows a failure so that later calls still run; the caller gets the answer
      // that rejects.
      turn = answer.catch(() => undefined);
      return answer;
    },
    dispose(): void {
      // Set first, so that a `receive` still waiting for its root rejects and can't bring the
      // colours back.
      isDisposed = true;
      assemblies.clear();
      if (shown.size > 0) ports.publish(NO_PATHS);
      shown.clear();
    },
  };
}

/**
 * The receiver is made and adopted at the first call, so a plugin that reports no status holds no
 * subscription for it.
 */
export function createWorkerGitStatusProjection(host: PluginBrokerHost, principal: PluginPrincipal) {
  const { internals, scopes, pluginId } = host;
  const make = () =>
    createGitStatusProjectionReceiver({
      resolve: (root) => internals.api.workspaceRootLocation(root, principal),
      folders: () => internals.currentFolders(),
      assertCurrent: () => scopes.assertCallable(undefined, PLUGIN_WORKER_METHOD_POLICY['ui.setGitStatusIn']),
      publish: (status) => internals.setGitStatus(pluginId, status),
    });
  let adopted: ReturnType<typeof make> | undefined;
  function receiver(): ReturnType<typeof make> {
    if (adopted) return adopted;
    // A refused adoption disposes what it was given, so the next try needs a new one.
    const fresh = make();
    scopes.adopt('subscription', 'ui.gitStatusProjection', () => fresh.dispose());
    // Kept only after the adoption went through, and then used by both methods, which share its
    // queue and pages.
    return (adopted = fresh);
  }
  return {
    replace: (status: GitStatusPaths) => receiver().replace(status),
    receive: (
      [root, { modified = [], added = [] }, page]: PluginMethodArguments<'ui.setGitStatusIn'>,
      effect?: BrokerEffect,
    ) => receiver().receive(root, { modified, added }, page, effect),
  };
}
