/*
 * Gives each window a workflow, which knows its roots and toolchains, and a set of managed debug
 * adapters, and offers both to the terminal, profiling, debugging and language server features.
 * The pair is made when a page first needs it, belongs to the page's room and leaves the map when
 * that room is aborted. Requests that do work create the pair, while mere notices, such as changed
 * files or settings, go to pairs that exist already. Python lookups for language servers take two
 * steps: one waits for the environment, the next reads it without waiting.
 */
import path from 'node:path';
import { developerEnvironmentChannels } from '#contracts/shared/channels/developer/environment.ts';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { packageChannels } from '#contracts/shared/channels/lsp.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { DebugCollaborators } from '../../developer/debug/contract.ts';
import type { DeveloperToolSource } from '../../language-services/packages/developer-tools.ts';
import { resolveUserToolExecutable } from '../../developer/debug/tools/executables.ts';
import { createManagedDebugAdapters, type ManagedDebugAdapters } from '../../developer/debug/tools/managed-adapters.ts';
import type { Variables } from '../../developer/environment/contract.ts';
import { locateBundledGoExecutable } from '../../developer/environment/locations.ts';
import { DeveloperWorkflow } from '../../developer/workflow/developer-workflow.ts';
import {
  type ProfileOwner,
  type ProfilingCollaborators,
  ProfilingPorts,
} from '../../developer/workflow/profiling-ports.ts';
import { errorCode } from '../../filesystem/file-errors.ts';
import { registerDeveloperEnvironmentIpc } from '../../ipc/developer/register-environment-ipc.ts';
import { languageServerStoreRoot } from '../../language-services/packages/hosts.ts';
import { PythonRefactoring } from '../../language-services/python/refactoring.ts';
import { isInsideFsPath } from '../../platform/paths/comparable-path.ts';
import type { Environment } from '../../platform/process/environment.ts';
import { composeDeveloperTools } from './compose-developer-tools.ts';
import type { LanguageServiceCollaborators } from '../compose-language-services.ts';
import type { HostFeature, HostServices } from '../feature.ts';
import { storePlaces } from './tool-ports.ts';

/**
 * Shared by the features that run, test, profile and debug code, so that they agree on a window's
 * toolchains.
 */
export interface DeveloperWorkflowFeature extends HostFeature {
  /** The window's roots and toolchains. Don't keep it: it ends with that life of the page. */
  readonly workflowFor: (page: Page) => DeveloperWorkflow;
  /** What the asking window's selections add to a new terminal in that folder. */
  readonly terminalEnvironment: (cwd: string) => Promise<Variables>;
  readonly tools: DeveloperToolSource;
  /** The real path of a tool of the person's, such as "git", or null. */
  readonly resolveUserTool: (command: string) => string | null;
  /** Call it once for each `DeveloperWorkflow`, which then stops the owners of the roots that close. */
  readonly createProfilingPorts: <Owner extends ProfileOwner>(
    page: Page,
    collaborators: ProfilingCollaborators<Owner>,
  ) => ProfilingPorts<Owner>;
  readonly forLanguageServers: Partial<LanguageServiceCollaborators>;
  readonly forDebugging: Pick<DebugCollaborators, 'resolveAdapterLaunch'>;
}

/**
 * Both halves refer to each other and share one life, so they are made, stored and dropped
 * together.
 */
interface WindowWorkflow {
  readonly workflow: DeveloperWorkflow;
  readonly adapters: ManagedDebugAdapters;
}

/** What the features that run, test, profile and debug a project build on. */
export function createDeveloperWorkflowIpcComposition(host: HostServices): DeveloperWorkflowFeature {
  const { access, settings, person, contexts, rooms, shell, registry } = host;
  const exec = host.processes.executeProcess;
  const tools = composeDeveloperTools(host);
  const windows = new Map<Page, WindowWorkflow>();
  const workflowFor = (page: Page): DeveloperWorkflow => windowFor(page).workflow;
  // The search path is computed at each call, so a tool directory that turns up later is found
  // without a restart.
  const resolveUserTool = (command: string): string | null =>
    resolveUserToolExecutable(command, person.user.pathWithUserToolDirectories());
  // The platform key joins system and processor, so Linux on a 64-bit Intel machine looks for
  // `linux-x64`.
  const bundledGo = (): string | null =>
    locateBundledGoExecutable(languageServerStoreRoot(storePlaces(host)), `${process.platform}-${process.arch}`);
  // Answers a handler that takes the error later, which lets it be passed straight to `catch`.
  const report = (operation: string, message: string) => (error: unknown) =>
    host.reportFailure({
      ownerId: 'main:application',
      operationId: `developer.workflow.${operation}`,
      code: 'developer_workflow_failed',
      message,
      error,
    });

  // The environment of the person, without any selection of a project. It waits for the login
  // shell first, as the additions below come from there. Windows has no such step and gets the
  // variables as they are.
  async function personEnvironment(): Promise<Environment> {
    await person.loginShellAsked();
    const { variables, user } = person;
    if (process.platform === 'win32') return variables;
    // Later entries win. If the shell adds LANG=a and this process has LANG=b, b stays, so the
    // shell merely fills gaps. PATH comes last and replaces both, as it holds the person's tool
    // directories.
    return {
      ...user.loginShellEnvironmentAdditions(variables),
      ...variables,
      PATH: user.pathWithUserToolDirectories(),
    };
  }

  // Finds or makes the pair of a page. A new one needs a room that is still current, otherwise
  // this throws and nothing is stored.
  function windowFor(page: Page): WindowWorkflow {
    const known = windows.get(page);
    if (known) return known;
    const room = rooms.resourcesFor(page);
    room.assertCurrent();
    // `adapters` and `workflow` call each other through functions. These may run only after both
    // constants are set: a call to `resolvePython` while the adapters are being constructed would
    // reach `workflow` before its declaration and throw.
    const adapters: ManagedDebugAdapters = createManagedDebugAdapters({
      ...tools,
      exec,
      bundledGo,
      nodeExecPath: process.execPath,
      resolvePython: (root) => workflow.resolvePython(root),
      // Without a root there is no project whose selections could count, so the person's
      // environment serves. With one, the programs inherit what the window selected for it.
      env: (root) => (root === undefined ? personEnvironment() : workflow.inheritedEnvironment(root)),
    });
    const workflow = new DeveloperWorkflow({
      access,
      settings,
      personEnvironment,
      inWindow: (work) => contexts.runWindowControl(page, work),
      environment: {
        env: person.variables,
        homeDir: host.homeDirectory,
        pathWithUserToolDirectories: person.user.pathWithUserToolDirectories,
        exec,
        bundledGoExecutable: bundledGo,
        onSnapshot: (snapshot) => sendEvent(page, developerEnvironmentChannels.onDevEnvChanged, snapshot),
      },
      // Drops what the adapters remember when the workflow says that it no longer holds.
      invalidateDebugAdapters: () => adapters.invalidate(),
    });
    // The room's scope takes ownership of both, so no feature further down has to dispose of them.
    const made = { workflow: room.scope.own(workflow), adapters: room.scope.own(adapters) };
    // Stored before the sync below, so that a request for this page during the sync finds this
    // pair and does not build a second.
    windows.set(page, made);
    // After the abort the page has no entry. If it is loaded anew, the next request builds a pair
    // in the new room, which is why callers must not keep the old workflow.
    room.signal.addEventListener('abort', () => windows.delete(page), { once: true });
    workflow.syncEnvironmentWorkspace();
    return made;
  }

  /** A root without selections adds nothing to a program, which then need not wait for a search. */
  async function withSelections(root: string | null): Promise<DeveloperWorkflow | null> {
    const page = contexts.sender();
    if (!page || root === null) return null;
    if (Object.keys(settings.getProjectLayerFor(root).developerEnvironments ?? {}).length === 0) return null;
    const workflow = workflowFor(page);
    // Waits until the snapshot is there, so that the caller can read the environment directly
    // afterwards.
    await workflow.environment.snapshotFor(root);
    return workflow;
  }

  registerDeveloperEnvironmentIpc(host.channels, {
    host: (page) => workflowFor(page).environment,
    workspaceRoot: (requested) => access.workspaceRoot(requested),
  });

  return {
    workflowFor,
    tools,
    resolveUserTool,
    // A folder outside the open roots, a root without selections and a call without a page all
    // give an empty object, which leaves the terminal's environment as it was.
    async terminalEnvironment(cwd) {
      const root = access.workspaceRootForPath(cwd);
      return (await withSelections(root))?.environment.terminalLaunchEnvironment(root) ?? {};
    },
    createProfilingPorts(page, collaborators) {
      const workflow = workflowFor(page);
      const ports = new ProfilingPorts(
        {
          workflow,
          exec,
          resolveUserTool,
          dataDirectory: path.join(host.userDataDirectory, 'profiles'),
          // Null once the page is destroyed, as there is then no window to name.
          windowId: () => (page.destroyed ? null : host.windowOwnerId(page)),
          profilerSelections: () => settings.get().developerProfilers,
          authorizeEntry: (target) => access.assertEntry(target, 'write'),
          reveal: (target) => shell.reveal(target),
          openPath: (target) => shell.openPath(target),
          chooseFile: (title) => shell.openDialog({ title }, registry.windowFor(page) ?? undefined),
        },
        collaborators,
      );
      // Hooks these ports into the workflow, which passes on the roots to keep. A second call for
      // the same workflow would register a second set.
      workflow.retainWith((roots) => ports.retain(roots));
      return ports;
    },
    forDebugging: {
      // The page chooses the adapters and `cwd` the root. A folder outside the open roots passes
      // undefined, which the adapters' `env` above answers with the person's environment.
      resolveAdapterLaunch: (page, adapter, configuration, cwd, context) =>
        windowFor(page).adapters.resolveAdapterLaunch(adapter, configuration, {
          workspaceRoot: access.workspaceRootForPath(cwd) ?? undefined,
          signal: context?.signal,
          // Progress goes to the page that asked. The admission id is added if there is a context,
          // and spreading undefined otherwise adds no field.
          report: (payload) =>
            sendEvent(page, packageChannels.onPackageInstallProgress, {
              ...payload,
              ...(context && { admissionId: context.admissionId }),
            }),
        }),
    },
    forLanguageServers: {
      // To be awaited before `projectPythonExecutable`, which can't wait itself. It makes the
      // workflow and its snapshot if the root has selections.
      async projectPythonKnown(root) {
        await withSelections(access.workspaceRoot(root));
      },
      projectPythonExecutable(requested) {
        const page = contexts.sender();
        const root = page && access.workspaceRoot(requested);
        // Looks in the map and creates nothing. Without a page, a root, an existing pair or a
        // known interpreter the answer is null, also for an empty path.
        return (page && root && windows.get(page)?.workflow.environment.pythonExecutableForLsp(root)) || null;
      },
      // Works either on the window's own files or on a copy of a project, and the copy decides who
      // authorizes a path.
      createPythonRefactor: (page, copy) =>
        new PythonRefactoring({
          authorize(filePath, roots) {
            if (!copy) return workflowFor(page).authorizePythonDocument(filePath, roots);
            // For a copy its own directory is the root and the window's roots don't count. With a
            // copy in /tmp/c, the file /tmp/c/a.py yields /tmp/c, while /home/p/a.py throws.
            if (isInsideFsPath(filePath, copy.directory)) return copy.directory;
            throw new Error(`${filePath} lies outside the copy`);
          },
          // A copy uses the interpreter selected for the folder it was made from, since the
          // selections belong to that folder and not to the copy.
          resolvePython: (root, signal) => workflowFor(page).resolvePython(copy?.origin ?? root, signal),
          environment: person.variables,
          executeProcess: exec,
        }),
      // Java's server is of use without its debugger too.
      async javaBundles() {
        // No page and any failure both give an empty list, so the server can start without the
        // bundle.
        const page = contexts.sender();
        try {
          return page ? [await windowFor(page).adapters.javaDebugBundle()] : [];
        } catch (error) {
          // A platform that java-debug doesn't support is an expected outcome and stays
          // unreported. Other failures are reported before the empty list is returned.
          if (errorCode(error) !== 'VORN_DEVTOOL_TARGET_UNSUPPORTED')
            report('java', 'java-debug is not at hand')(error);
          return [];
        }
      },
    },
    // A window without a pair has no environment to refresh, so the events are dropped and no
    // workflow is made for them.
    onFilesChanged: (page, events) => windows.get(page)?.workflow.environment.filesChanged(events),
    onSettingsChanged: () => windows.forEach(({ workflow }) => workflow.followSettings()),
    project: {
      syncRoots({ page }, roots) {
        // Not awaited, so closing a folder doesn't wait for its programs to end. A rejection must
        // be caught here, as nobody else holds the promise.
        const retaining = windows.get(page)?.workflow.retainEnvironmentWorkspaces(roots);
        retaining?.catch(report('retain', 'What was kept for a closed folder could not be ended'));
      },
    },
  };
}
