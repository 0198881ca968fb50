import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { isAutomationRun, readOpenFolderArgument } from '#contracts/shared/channels/bridge-arguments.ts';
import { isLanguageCode, type LanguageCode } from '#contracts/shared/i18n/languages.ts';
import type { Page, Shell } from '#contracts/shared/shell/index.ts';
import { DiagnosticsService } from '../diagnostics/diagnostics-service.ts';
import { FileSearch } from '../filesystem/search/file-search.ts';
import { useFileLeaseDirectory } from '../filesystem/durable/lease-file.ts';
import { ChannelHandlers } from '../ipc/typed/channel-handlers.ts';
import { createWindowWorkspaceIpc } from '../ipc/typed/window-port.ts';
import { createProcessExecution } from '../platform/process/process-execution.ts';
import { ApplicationQuitCoordinator } from '../windows/quit-coordinator.ts';
import { WorkbenchWindowRegistry } from '../windows/registry.ts';
import { WindowWorkspaceContexts } from '../workspace/contexts.ts';
import { ApplicationInstances } from '../workspace/instances.ts';
import { repositoryLookup } from '../workspace/store/repository-lookup.ts';
import { stateKey } from '../workspace/store/state-directory.ts';
import { WorkspaceStore } from '../workspace/store/workspace-store.ts';
import { composeApplication } from './compose-application.ts';
import { composeLanguageServices } from './compose-language-services.ts';
import { composeTerminals } from './compose-terminals.ts';
import { composeWindows } from './compose-windows.ts';
import { composeWorkspace, confirmAdoption, createWindowQuestions } from './compose-workspace.ts';
import { PageRooms } from './page-rooms.ts';
import { composePersonEnvironment } from './person-environment.ts';
import { composeSettings } from './startup-settings/compose-settings.ts';
import { createStartupSettingsStore } from './startup-settings/startup-settings.ts';
import type { MainStartupMetrics } from './startup-metrics.ts';
import { WindowLifecycles } from './window-lifecycles.ts';

export interface HostOptions {
  readonly shell: Shell;
  /** The folder with the built page and bridge. */
  readonly built: string;
  readonly commandLine: readonly string[];
  readonly environment: NodeJS.ProcessEnv;
  readonly metrics: MainStartupMetrics;
}

/** The interface speaks the system's language until the person chooses one. */
function systemLanguage(): LanguageCode {
  const code = Intl.DateTimeFormat().resolvedOptions().locale.slice(0, 2);
  return isLanguageCode(code) ? code : 'en';
}

/** Builds the host's object graph, registers every channel, then opens the first window. */
export async function startHost(options: HostOptions): Promise<Pick<DiagnosticsService, 'reportFailure'>> {
  const { shell, built, commandLine, environment, metrics } = options;
  const userDataDirectory = shell.getPath('userData');
  useFileLeaseDirectory(path.join(userDataDirectory, 'leases'));

  const diagnostics = new DiagnosticsService({ homeDir: shell.getPath('home') });
  const registry = new WorkbenchWindowRegistry();
  const pages = () => registry.list().map(({ page }) => page);
  const rooms = new PageRooms();
  const instances = new ApplicationInstances(userDataDirectory, (id) => pages().some((page) => String(page.id) === id));
  const contexts = new WindowWorkspaceContexts({
    initialFolder: (page) => registry.initialFolder(page) ?? null,
    folderSelected: (page, folder) => registry.moveTo(page, folder),
    projectKey: stateKey,
  });
  const questions = createWindowQuestions(contexts, registry);
  const worker = (name: string) => pathToFileURL(path.join(built, `host/workers/${name}.js`));
  const processes = createProcessExecution(worker('process-exec'));
  const workspaces = new WorkspaceStore(userDataDirectory, {
    rights: () => access,
    isOwnerAlive: (owner) => instances.isAlive(owner),
    repositoryOf: repositoryLookup(processes.executeProcess),
    confirmAdoption: confirmAdoption(questions),
  });
  const requestedFolder = readOpenFolderArgument(commandLine);
  const settings = createStartupSettingsStore({
    userDataDirectory,
    openFolder: requestedFolder,
    workspaces: {
      settingsFileFor: (folder) => workspaces.settingsFileFor(folder),
      lastFolder: () => workspaces.lastFolderSync(),
    },
    policy: { panels: {}, packageFolds: [] },
    language: systemLanguage(),
  });
  const startupFolder = settings.activeWorkspace;

  const port = createWindowWorkspaceIpc(
    shell.ipc,
    (page) => registry.windowFor(page),
    contexts,
    (_event, report) => {
      const { operationId, code, message } = report.envelope;
      console.error(`[ipc] ${operationId}: ${code}, ${message}`);
      diagnostics.recordBoundary(report);
    },
  );
  const channels = new ChannelHandlers(port, (event, run) => run(rooms.resourcesFor(event.sender)));
  const { secrets, announcer } = composeSettings({
    shell,
    store: settings,
    contexts,
    registry,
    channels,
    machineSecretsFile: path.join(userDataDirectory, 'secrets.json'),
    packageFolds: [],
    onChanged: () => application.applySettings(),
  });
  const automation = isAutomationRun(commandLine, environment);
  const application = composeApplication({
    shell,
    userDataDirectory,
    settings,
    registry,
    channels,
    automation,
    diagnostics,
  });
  const ownerOf = (page: Page) => instances.ownerOf(String(page.id));
  const { access, fileRooms, settleHistory } = composeWorkspace({
    shell,
    userDataDirectory,
    contexts,
    registry,
    channels,
    settings,
    secrets,
    announcer,
    workspaces,
    questions,
    ownerOf,
    requestedFolder,
    search: new FileSearch(worker('search')),
  });
  const homeDirectory = shell.getPath('home');
  const person = composePersonEnvironment(environment, homeDirectory);
  const terminals = composeTerminals({
    channels,
    access,
    settings,
    person,
    homeDirectory,
    applicationVersion: shell.info.version,
    reportFailure: (failure) => diagnostics.reportFailure(failure),
    ptyHelper: worker('pty-helper'),
  });
  composeLanguageServices({ channels });

  const lifecycles = new WindowLifecycles({
    shell,
    async releasePage(page) {
      questions.cancelOwner(contexts.windowIdentity(page));
      contexts.retire(page);
      if (page.destroyed) workspaces.releaseOwner(ownerOf(page));
      await Promise.all([rooms.clear(page), fileRooms.release(page), terminals.releasePage(page)]);
    },
    onQuitCancelled: () => quit.onQuitCancelled(),
  });
  lifecycles.registerChannels(channels);
  const quit = new ApplicationQuitCoordinator({
    flushHistory: settleHistory,
    disposeHistory: () => {},
    quitApplication: () => shell.quit(),
    windowResourcesReleased: () => lifecycles.allReleased,
    async shutDown() {
      await lifecycles.settleReleases();
      await terminals.dispose();
      announcer.dispose();
      application.dispose();
      instances.dispose();
      for (const { command, pid, since } of await processes.disposeProcessExecThread())
        diagnostics.reportFailure({
          ownerId: 'main:application',
          operationId: 'application.resources.dispose',
          code: 'process_outlived_application',
          message: `${command} (pid ${pid}) did not stop and outlives the application`,
          error: new Error(`Process ${pid} survived SIGKILL since ${new Date(since).toISOString()}`),
        });
    },
    reportStalledShutdown: (timeoutMs) => console.error(`[quit] the shutdown did not settle within ${timeoutMs} ms`),
  });
  shell.on('before-quit', (event) => {
    lifecycles.onQuitRequested();
    quit.onBeforeQuit(event);
  });
  shell.on('will-quit', (event) => quit.onWillQuit(event));

  const unserved = channels.missing(automation);
  if (unserved.length > 0) throw new Error(`no handler serves ${unserved.join(', ')}`);

  const openWindow = composeWindows({
    shell,
    built,
    userDataDirectory,
    settings,
    registry,
    lifecycles,
    metrics,
    automation,
    lockedKey: application.lockedKey,
    onPageConsole: (level, text) => diagnostics.recordPageConsole(level, text),
    fileGiven: (given) => access.grant(given, undefined, 'read'),
  });
  application.applySettings();
  await shell.ready();
  openWindow(startupFolder);
  announcer.rewatch();
  void person.loginShellAsked();
  return diagnostics;
}
