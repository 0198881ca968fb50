/*
 * Builds the services that features share, in the order of their dependencies, and collects them
 * in one host object. Several of them need each other: workspaces report to the history, the
 * history reads a limit from the settings, and the settings find their files through the
 * workspaces. Such cycles are closed by arrow functions that look up the other service when
 * called, not while it is being built. The feature list comes last, and gets the first start and
 * shutdown steps here.
 */
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { isAutomationRun, readOpenFolderArgument } from '#contracts/shared/channels/bridge-arguments.ts';
import type { ProductPolicy } from '#contracts/shared/product/policy.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { DiagnosticsService } from '../diagnostics/diagnostics-service.ts';
import { FileAccess } from '../filesystem/access/file-access.ts';
import { removeUnusedLeases, useFileLeaseDirectory } from '../filesystem/durable/lease-file.ts';
import { selectMachineSecretsFile } from '../ipc/plugins/automation-selections.ts';
import { TerminalLaunchStores } from '../ipc/terminal/launch-stores.ts';
import { ChannelHandlers } from '../ipc/typed/channel-handlers.ts';
import { createWindowWorkspaceIpc } from '../ipc/typed/window-port.ts';
import { createProcessExecution } from '../platform/process/process-execution.ts';
import { WorkbenchWindowRegistry } from '../windows/registry.ts';
import { WindowWorkspaceContexts } from '../workspace/contexts.ts';
import { LocalHistoryStore } from '../workspace/history/local-history-store.ts';
import { ApplicationInstances } from '../workspace/instances.ts';
import { repositoryLookup } from '../workspace/store/repository-lookup.ts';
import { stateKey } from '../workspace/store/state-directory.ts';
import { WorkspaceStore } from '../workspace/store/workspace-store.ts';
import { applyPluginReadPaths, confirmAdoption, createWindowQuestions } from './compose-workspace.ts';
import type { HostServices } from './feature.ts';
import { HostFeatures } from './host-features.ts';
import { PageRooms } from '../windows/page-rooms.ts';
import { composePersonEnvironment } from './start/person-environment.ts';
import { createPluginCollaborators } from './plugin-collaborators.ts';
import { systemLanguage } from './start/prepare-start.ts';
import { composeSettings } from './startup-settings/compose-settings.ts';
import { createStartupSettingsStore } from './startup-settings/startup-settings.ts';
import { removeAbandonedFolders } from '../filesystem/temporary-folders.ts';
import { RunningPrograms } from '../platform/process/running-programs.ts';

export interface ServiceOptions extends Pick<
  HostServices,
  'shell' | 'built' | 'commandLine' | 'environment' | 'pluginStartup'
> {
  readonly policy: Pick<ProductPolicy, 'panels' | 'packageFolds'>;
}

/**
 * What the other compose functions build on: host is what they read from, features is the list
 * they join.
 */
export interface HostCore {
  readonly host: HostServices;
  readonly features: HostFeatures;
  readonly channels: ChannelHandlers;
}

/** Builds what all features share, and the list that they join. */
export function composeServices(options: ServiceOptions): HostCore {
  const { shell, built, commandLine, environment, pluginStartup, policy } = options;
  const userDataDirectory = shell.getPath('userData');
  const homeDirectory = shell.getPath('home');
  const automation = isAutomationRun(commandLine, environment);
  // Set before the stores below are created, so that the folder is known by the time anything
  // takes a lease.
  useFileLeaseDirectory(path.join(userDataDirectory, 'leases'));

  const diagnostics = new DiagnosticsService({ homeDir: homeDirectory });
  const { plugins, provide } = createPluginCollaborators();
  const registry = new WorkbenchWindowRegistry();
  const rooms = new PageRooms();
  // An owner's id is the page's id as a string, hence the conversion here and in windowOwnerId; a
  // number would never equal it. The registry is asked at each call, so a window counts as long as
  // it is listed.
  const instances = new ApplicationInstances(userDataDirectory, (id) =>
    registry.list().some(({ page }) => String(page.id) === id),
  );
  const windowOwnerId = (page: Page): string => instances.ownerOf(String(page.id));
  // Ties a page's workspace to the window registry in both directions: the registry supplies the
  // first folder, and a folder selected later moves the window's entry.
  const contexts = new WindowWorkspaceContexts({
    initialFolder: (page) => registry.initialFolder(page) ?? null,
    folderSelected: (page, folder) => registry.moveTo(page, folder),
    projectKey: stateKey,
    windowOwnerId,
  });
  const questions = createWindowQuestions(contexts, registry);
  // Workers are addressed by bare name: worker('pty-helper') gives the file URL of
  // host/workers/pty-helper.js below the built folder.
  const worker = (name: string): URL => pathToFileURL(path.join(built, `host/workers/${name}.js`));
  const execution = createProcessExecution(worker('process-exec'));
  const programs = new RunningPrograms(userDataDirectory, instances);
  // Replaces the plain spawn with one that records the program. Features must spawn supervised
  // programs through host.processes, or endAbandoned at a later start has no record of them.
  const processes = { ...execution, spawnSupervisedProcess: programs.recording(execution.spawnSupervisedProcess) };
  const access = new FileAccess({ userData: userDataDirectory, homeDir: homeDirectory, appPath: shell.getPath('app') });
  const workspaces = new WorkspaceStore(userDataDirectory, {
    rights: () => access,
    isOwnerAlive: (owner) => instances.isAlive(owner),
    hasPlugins: pluginStartup.pluginsAvailable,
    repositoryOf: repositoryLookup(processes.executeProcess),
    confirmAdoption: confirmAdoption(questions),
    // The history is declared further down. This works because the callback runs after
    // composition; called while the store is being constructed, it would throw a ReferenceError.
    adopted: (from, folder) => history.moved(from, folder, true),
  });
  // Gets two narrow functions in place of the whole workspace store: the settings file that
  // belongs to a folder, and the folder that was open last.
  const settings = createStartupSettingsStore({
    userDataDirectory,
    openFolder: readOpenFolderArgument(commandLine),
    workspaces: {
      settingsFileFor: (folder) => workspaces.settingsFileFor(folder),
      lastFolder: () => workspaces.lastFolderSync(),
    },
    policy,
    language: systemLanguage(),
  });
  const history = new LocalHistoryStore(
    path.join(userDataDirectory, 'history'),
    () => settings.get().localHistoryLimit,
  );
  // Has to wait until contexts exist, which is why FileAccess is created without them. The
  // callback applies the plugins' read paths to the same access object.
  access.useWorkspaceContext(contexts, () => applyPluginReadPaths({ access, plugins }));

  const port = createWindowWorkspaceIpc(
    shell.ipc,
    (page) => registry.windowFor(page),
    contexts,
    (_event, report) => {
      // A failure at the channel boundary goes both to the console and to the diagnostics.
      const { operationId, code, message } = report.envelope;
      console.error(`[ipc] ${operationId}: ${code}, ${message}`);
      diagnostics.recordBoundary(report);
    },
  );
  // Handlers run with the resources of the page that sent the call, which ties their work to the
  // life of that page.
  const channels = new ChannelHandlers(port, (event, run) => run(rooms.resourcesFor(event.sender)));
  const { secrets, announcer } = composeSettings({
    shell,
    store: settings,
    contexts,
    registry,
    channels,
    plugins,
    machineSecretsFile: selectMachineSecretsFile(userDataDirectory, commandLine, environment),
    packageFolds: policy.packageFolds,
    // Another forward reference: features is created after the host, which needs the channels and
    // settings from here. No change may be announced before composition is done.
    onChanged: () => features.onSettingsChanged(),
  });

  const host: HostServices = {
    shell,
    built,
    worker,
    commandLine,
    environment,
    automation,
    userDataDirectory,
    homeDirectory,
    pluginStartup,
    channels,
    registry,
    contexts,
    rooms,
    questions,
    windowOwnerId,
    instances,
    settings,
    announcer,
    secrets,
    workspaces,
    history,
    access,
    processes,
    programs,
    terminalLaunches: new TerminalLaunchStores(),
    person: composePersonEnvironment(environment, homeDirectory),
    diagnostics,
    reportFailure: (failure) => diagnostics.reportFailure(failure),
    plugins,
    // Looks features up when called, since the list takes this host as an argument and can't exist
    // before it.
    revokePluginResources: (page, pluginId, reason) => features.revokePluginResources(page, pluginId, reason),
  };
  const features = new HostFeatures({ host, channels, rooms, provide });
  features.join({
    release: { projectSettingsWatch: () => announcer.rewatch() },
    shutdown: { lifecycle: () => announcer.dispose() },
    // Watches once the host has started, and again through the release hook above, so that the
    // announcer follows the project's settings file.
    onStarted: () => announcer.rewatch(),
  });
  // A program may still write into its folder.
  features.join({ onStarted: () => programs.endAbandoned().finally(removeAbandonedFolders) });
  // The two clean-ups don't depend on each other and run side by side; if either fails, the step
  // fails.
  features.join({ onStarted: () => Promise.all([instances.forgetDead(), removeUnusedLeases()]) });
  return { host, features, channels };
}
