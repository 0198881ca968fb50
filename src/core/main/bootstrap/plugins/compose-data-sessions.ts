/*
 * Gives plugin sessions their SQLite databases and notebook kernels, both run in child processes.
 * The session binder joined to the data plane routes a call by its method name to the database
 * files or to the notebook sessions. For a notebook it also passes a resolver that finds the
 * Python of the workspace and prepares the launch. Databases and kernels are tied to a holder, and
 * the release, revoke and shutdown hooks forget those whose holder matches.
 */
import path from 'node:path';
import type { Page } from '#contracts/shared/shell/index.ts';
import { systemClock as clock } from '#core/shared/lifecycle/clock.ts';
import { notebookPythonResolver } from '../../ipc/plugins/notebook-environment.ts';
import { spawnDirectly } from '../../platform/process/supervised-child.ts';
import { binderOf } from '../../plugin-host/resources/broker/binder.ts';
import { pluginResourceFailureCode } from '../../plugin-host/resources/errors.ts';
import { NotebookEffectError } from '../../plugin-host/resources/notebook/session.ts';
import {
  type NotebookPorts,
  type NotebookPython,
  PluginNotebookSessions,
} from '../../plugin-host/resources/notebook/sessions.ts';
import { PluginSqliteFiles } from '../../plugin-host/resources/sqlite/sqlite-files.ts';
import type { PluginDataPlane } from '../../plugin-host/runtime/broker/data-plane.ts';
import type { DeveloperWorkflowFeature } from '../developer/compose-developer-workflow.ts';
import type { HostFeature, LazyFeature } from '../feature.ts';
import type { PluginResources } from './compose-resources.ts';
import type { PluginHostServices } from './feature.ts';

export interface PluginDataSessions extends HostFeature {
  /** Whoever judges plugins' connections sets it. Until then no notebook reaches a server. */
  readonly hooks: { bindNotebook: NotebookPorts['bindNotebook'] };
}

/** Plugins' databases and notebook kernels, each in a process that starts with its first request. */
export function composeDataSessions(
  host: PluginHostServices,
  { files }: PluginResources,
  dataPlane: PluginDataPlane,
  workflow: LazyFeature<DeveloperWorkflowFeature>,
): PluginDataSessions {
  const { shell, access, contexts, person } = host;
  // Until the hook is replaced, binding a notebook to a server rejects with a notebook error, so a
  // missing judge means refusal and not access.
  const hooks: PluginDataSessions['hooks'] = {
    bindNotebook: () => Promise.reject(new NotebookEffectError('notebook_remote_unavailable')),
  };
  const databases = new PluginSqliteFiles(files, {
    clock,
    // The process may serve later requests too, so it must not inherit the project context of the
    // request that happened to start it.
    fork: (script, options) => contexts.outside(() => shell.fork(script, options)),
    script: path.join(host.built, 'runtime', 'sqlite.mjs'),
    stagingRoot: path.join(host.userDataDirectory, 'plugin-spool', host.instances.id),
  });
  const notebooks = new PluginNotebookSessions({
    files,
    clock,
    // Looks the hook up at each call. Handing over the function itself would keep the refusing
    // default after the hook has been set.
    bindNotebook: (...values) => hooks.bindNotebook(...values),
  });

  // Works in stages: the page is fixed when the notebook call arrives, the interpreter is looked
  // up once a root is known, and the process starts only when the returned function is called.
  const pythonOf =
    (page: Page): NotebookPython =>
    async (root, signal) => {
      // The workflow feature is loaded lazily, so its cost falls on the first notebook that needs
      // a Python and not on composition.
      const { workflowFor, terminalEnvironment } = await workflow.load();
      const python = await notebookPythonResolver(access, workflowFor(page).environment)(root, signal);
      // Null means that no interpreter was found for this root. The terminal environment is then
      // not read and nothing is spawned.
      if (!python) return null;
      // The workspace's terminal environment is spread last and wins. If both define PATH, the
      // kernel gets the terminal's.
      const env = { ...person.variables, ...(await terminalEnvironment(root)) };
      const bridge = path.join(shell.getPath('resources'), 'notebook', 'bridge.py');
      // `-B` keeps Python from writing bytecode files. On POSIX systems `detached` makes the child
      // the leader of its own process group, so that it can be signalled together with its own
      // children.
      return () =>
        spawnDirectly(python.executablePath, ['-B', bridge], {
          cwd: root,
          env,
          stdio: ['pipe', 'pipe'],
          detached: true,
        });
    };

  dataPlane.join(({ page, ownerId, generation }) => ({
    bind: binderOf({
      'workspace.sqliteIn': (actor, [root, location, request]) => databases.call(actor, root, location, request),
      'workspace.notebookIn': (actor, [root, request]) => notebooks.call(actor, root, request, pythonOf(page)),
    }),
    failureCode: pluginResourceFailureCode,
    // A transaction must not outlive the worker that began it. A kernel does: its variables are the person's work.
    dispose: () => databases.forget((holder) => holder.ownerId === ownerId && holder.generation === generation),
  }));

  // Without an installation id, the holder's id is compared with itself, so everything of the
  // owner matches. `forget('w1')` drops installations a and b of w1, while `forget('w1', 'a')`
  // leaves b alone.
  function forget(ownerId: string, installationId?: string): Promise<unknown> {
    const isMeant = (holder: { ownerId: string; installationId: string }): boolean =>
      holder.ownerId === ownerId && holder.installationId === (installationId ?? holder.installationId);
    return Promise.all([databases.forget(isMeant), notebooks.forget(isMeant)]);
  }
  // Project revocation starts the clean-up without waiting for it. Release and revoke return the
  // promise, so their caller can wait until the processes are dealt with.
  return {
    hooks,
    project: { revokeProjectSessions: ({ ownerId }) => void forget(ownerId) },
    release: { nativeProcesses: ({ ownerId }) => forget(ownerId) },
    revoke: { nativeProcesses: ({ ownerId, installationId }) => forget(ownerId, installationId) },
    shutdown: { lifecycle: () => Promise.all([databases.forget(() => true), notebooks.dispose()]) },
  };
}
