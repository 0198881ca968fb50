/*
 * Keeps one developer workflow for each page and lends it to terminals, language servers and the
 * environment channels. A workflow is made on first use, entered in a map, and dropped when the
 * page's room ends. Terminals and language servers reach it through a check of the project's
 * settings, so a project without selected environments doesn't start one on their behalf. Changes
 * of settings or roots go only to workflows that exist already.
 */
import path from 'node:path';
import { developerEnvironmentChannels } from '#contracts/shared/channels/developer-environment.ts';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { Variables } from '../developer/environment/contract.ts';
import { locateBundledGoExecutable } from '../developer/environment/locations.ts';
import { DeveloperWorkflow } from '../developer/workflow/developer-workflow.ts';
import { registerDeveloperEnvironmentIpc } from '../ipc/developer/register-environment-ipc.ts';
import type { Environment } from '../platform/process/environment.ts';
import type { LanguageServiceCollaborators } from './compose-language-services.ts';
import type { HostFeature, HostServices } from './feature.ts';

export interface DeveloperWorkflowFeature extends HostFeature {
  /** The window's roots and toolchains. Don't keep it: it ends with that life of the page. */
  readonly workflowFor: (page: Page) => DeveloperWorkflow;
  /** What the asking window's selections add to a new terminal in that folder. */
  readonly terminalEnvironment: (cwd: string) => Promise<Variables>;
  readonly forLanguageServers: Partial<LanguageServiceCollaborators>;
}

/** What the features that run, test, profile and debug a project build on. */
export function createDeveloperWorkflowIpcComposition(host: HostServices): DeveloperWorkflowFeature {
  const { access, settings, person, contexts, rooms } = host;
  const { executeProcess } = host.processes;
  const workflows = new Map<Page, DeveloperWorkflow>();
  const bundledGoExecutable = (): string | null =>
    locateBundledGoExecutable(
      path.join(host.userDataDirectory, 'LanguageServers', 'managed'),
      `${process.platform}-${process.arch}`,
    );

  async function personEnvironment(): Promise<Environment> {
    // The variables must be read after this, because the login shell's answer may add to them.
    await person.loginShellAsked();
    const { variables, user } = person;
    if (process.platform === 'win32') return variables;
    const PATH = user.pathWithUserToolDirectories(variables['PATH']);
    // Later parts win. If the login shell and `variables` both name `LANG`, the value in
    // `variables` stays; `PATH` comes last, so the extended one replaces both.
    return { ...user.loginShellEnvironmentAdditions(variables), ...variables, PATH };
  }

  function workflowFor(page: Page): DeveloperWorkflow {
    const known = workflows.get(page);
    if (known) return known;
    const room = rooms.resourcesFor(page);
    // Must pass before a workflow is made, so that none is created for a page whose room is over.
    room.assertCurrent();
    const workflow = new DeveloperWorkflow({
      access,
      settings,
      personEnvironment,
      inWindow: (work) => contexts.runWindowControl(page, work),
      environment: {
        env: person.variables,
        homeDir: host.homeDirectory,
        pathWithUserToolDirectories: person.user.pathWithUserToolDirectories,
        exec: executeProcess,
        bundledGoExecutable,
        onSnapshot: (snapshot) => sendEvent(page, developerEnvironmentChannels.onDevEnvChanged, snapshot),
      },
      invalidateDebugAdapters: () => undefined,
      retainers: [],
    });
    workflows.set(page, workflow);
    // The room ends the workflow, and the map has to forget it at the same time. Otherwise a
    // reloaded page would be handed the ended one.
    room.signal.addEventListener('abort', () => workflows.delete(page), { once: true });
    room.scope.own(workflow);
    workflow.syncEnvironmentWorkspace();
    return workflow;
  }

  /** A root without selections adds nothing to a program, which then need not wait for a search. */
  async function withSelections(root: string | null): Promise<DeveloperWorkflow | null> {
    // Null comes back in three cases: the call has no page behind it, the folder belongs to no
    // root, or the root has no selections. In each the caller goes on with nothing added.
    const page = contexts.sender();
    if (!page || root === null) return null;
    if (Object.keys(settings.getProjectLayerFor(root).developerEnvironments ?? {}).length === 0) return null;
    const workflow = workflowFor(page);
    // Waited for because callers read from the environment right afterwards, and that read doesn't
    // wait for a search.
    await workflow.environment.snapshotFor(root);
    return workflow;
  }

  registerDeveloperEnvironmentIpc(host.channels, {
    host: (page) => workflowFor(page).environment,
    workspaceRoot: (requested) => access.workspaceRoot(requested),
  });

  return {
    workflowFor,
    async terminalEnvironment(cwd) {
      const root = access.workspaceRootForPath(cwd);
      return (await withSelections(root))?.environment.terminalLaunchEnvironment(root) ?? {};
    },
    forLanguageServers: {
      // Has to be awaited before `projectPythonExecutable` is asked. It creates the workflow if
      // needed and fills in its snapshot.
      async projectPythonKnown(root) {
        await withSelections(access.workspaceRoot(root));
      },
      projectPythonExecutable(requested) {
        const page = contexts.sender();
        const root = page && access.workspaceRoot(requested);
        // Synchronous, and looks only at a workflow that exists. Before the root's selection is
        // known the answer is null.
        return (page && root && workflows.get(page)?.environment.pythonExecutableForLsp(root)) || null;
      },
    },
    onSettingsChanged: () => workflows.forEach((workflow) => workflow.followSettings()),
    project: {
      syncRoots({ page, ownerId }, roots) {
        const workflow = workflows.get(page);
        workflow
          ?.retainEnvironmentWorkspaces(roots, () => workflows.get(page) === workflow)
          .catch((error: unknown) =>
            host.reportFailure({
              ownerId,
              operationId: 'developer.workflow.retain',
              code: 'developer_workflow_cleanup_failed',
              message: 'What was kept for a closed folder could not be ended',
              error,
            }),
          );
      },
    },
  };
}
