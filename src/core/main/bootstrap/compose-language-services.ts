/*
 * Gives each window a manager for its language servers and wires it to settings, file access,
 * consent and tools brought by other features. The window's services are made on first use and
 * stored in its room. Starting a server runs through one launch resolver, which sends plugin
 * servers one way and product servers through consent, login shell and installer. The same
 * construction also serves a private copy of a project: choices are then looked up for the origin,
 * while files are confined to the copy.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { realpathSync } from 'node:fs';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { LanguageServerConfig } from '#core/shared/lsp/capabilities.ts';
import {
  JAVA_LANGUAGE_SERVER_ID,
  PYTHON_ANALYSIS_SERVER_ID,
  PYTHON_QUALITY_SERVER_ID,
} from '#core/shared/lsp/default-servers.ts';
import { registerLspIpc } from '../ipc/developer/register-lsp-ipc.ts';
import { WindowLanguageServices, type WindowPorts } from '../ipc/developer/window-language-services.ts';
import type {
  LanguageServerInstaller,
  LanguageServerLaunch,
  LaunchResolver,
  ProjectPythonExecutable,
  PythonRefactorService,
} from '../language-services/contract.ts';
import { lspError, PROJECT_CODE_WITHHELD } from '../language-services/errors.ts';
import { runsProjectCode } from '../language-services/launch/product-servers.ts';
import { createOnDemandLanguageServerResolver, SERVER_UNKNOWN } from '../language-services/launch/resolve.ts';
import { LanguageServerManager } from '../language-services/manager.ts';
import { launchOfPluginServer, pluginServers } from '../language-services/plugins/contributions.ts';
import type { ProtocolJsonPool } from '../language-services/protocol/json-pool.ts';
import { isInsideFsPath } from '../platform/paths/comparable-path.ts';
import type { HostFeature, HostServices } from './feature.ts';
import { mayRunProjectCode } from './project-consents.ts';
import { pluginLaunchPorts } from './developer/tool-ports.ts';

/** What other features bring to the language servers. Those for one window run in its context. */
export interface LanguageServiceCollaborators {
  readonly installer: LanguageServerInstaller;
  readonly projectPythonExecutable: ProjectPythonExecutable;
  /** Resolves once `projectPythonExecutable` knows the root's selection. */
  readonly projectPythonKnown: (root: string) => Promise<void>;
  /** One for each manager, which disposes it. */
  readonly createPythonRefactor: (page: Page, copy?: ProjectCopy) => PythonRefactorService | undefined;
  /** The archives that jdtls shall load, such as its debug plugin. */
  readonly javaBundles: () => Promise<readonly string[]>;
}

/** A private copy of an open project. What the person has chosen for the project serves the copy too. */
export interface ProjectCopy {
  readonly origin: string;
  readonly directory: string;
}

export interface LanguageServicesFeature extends HostFeature {
  /** For the host's own tools, which pass authorized real paths. Don't keep it: a restart replaces it. */
  readonly managerFor: (page: Page) => LanguageServerManager;
  /** Servers that see nothing but the copy, and of which the window hears nothing. Whoever asks disposes them. */
  readonly createCopyManager: (page: Page, copy: ProjectCopy) => LanguageServerManager;
}

/**
 * Stands in for each collaborator that isn't given. A server that needs an installation is then
 * rejected with a code that says it is unknown; the other members answer with nothing.
 */
const NO_COLLABORATORS: LanguageServiceCollaborators = {
  installer: {
    ensureInstalled: (id) =>
      Promise.reject(
        Object.assign(new Error(`No LSP package is configured for server: ${id}`), { code: SERVER_UNKNOWN }),
      ),
  },
  projectPythonExecutable: () => null,
  projectPythonKnown: () => Promise.resolve(),
  createPythonRefactor: () => undefined,
  javaBundles: () => Promise.resolve([]),
};

const MINUTE_MS = 60_000;
const PYTHON_SERVER_IDS: ReadonlySet<string> = new Set([PYTHON_ANALYSIS_SERVER_ID, PYTHON_QUALITY_SERVER_ID]);

/** The windows' language servers. Each window's end with its room. */
export function composeLanguageServices(
  host: HostServices,
  protocolRuntime: ProtocolJsonPool,
  given: Partial<LanguageServiceCollaborators> = {},
): LanguageServicesFeature {
  const { shell, rooms, contexts, settings, access, person } = host;
  const collaborators = { ...NO_COLLABORATORS, ...given };
  const plugins = pluginLaunchPorts(host);

  function createLspManager(page: Page, window: WindowPorts, copy?: ProjectCopy): LanguageServerManager {
    const room = rooms.resourcesFor(page);
    // A server outlives the call that started it, and may outlive that call's project.
    const inWindow = contexts.runWindowControl(page, () => AsyncLocalStorage.snapshot());
    // Translates a folder of the copy to the project it was made from. With origin `/work/app` and
    // copy `/tmp/c`, the root `/tmp/c/pkg` gives `/work/app`, not `/work/app/pkg`. Other roots
    // stay as they are.
    const chosenFor = (root: string): string => (copy && isInsideFsPath(root, copy.directory) ? copy.origin : root);
    const projectPythonExecutable = (root: string) => inWindow(collaborators.projectPythonExecutable, chosenFor(root));
    const onDemand = createOnDemandLanguageServerResolver(collaborators.installer, window.onProviderState, {
      projectPythonExecutable,
      executeProcess: host.processes.executeProcess,
    });
    const resolveLaunch: LaunchResolver = async (config, rootPath, runtime) => {
      // `languages` marks a plugin's server. The mark can be relied on because `asWritten` strips
      // it from configurations in the settings. Such a server skips the steps below, the consent
      // test among them.
      if (config.languages !== undefined) return await launchOfPluginServer(config, rootPath, plugins);
      const mayRun = mayRunProjectCode(host, chosenFor(rootPath));
      // Refused before anything is installed or started. A server that doesn't run project code
      // still launches without consent, and the flag in its launch says so.
      if (!mayRun && runsProjectCode(config))
        throw lspError(PROJECT_CODE_WITHHELD, 'lspErrors.projectCode', { id: config.id });
      await person.loginShellAsked();
      // `projectPythonExecutable` is synchronous and can tell only what is already known, so the
      // selection must be found before `onDemand` asks. Servers for other languages don't wait.
      if (PYTHON_SERVER_IDS.has(config.id)) await collaborators.projectPythonKnown(chosenFor(rootPath));
      const launch = { ...(await onDemand(config, rootPath, runtime)), mayRunProjectCode: mayRun };
      return config.id === JAVA_LANGUAGE_SERVER_ID ? withBundles(launch, await collaborators.javaBundles()) : launch;
    };
    return new LanguageServerManager({
      ...window,
      protocolRuntime,
      projectPythonExecutable,
      // Read at each call, so changed settings and plugins count without a new manager. Once the
      // room is disposed the list is empty.
      getConfigs: () =>
        room.disposed
          ? []
          : inWindow(() => [...settings.get().languageServers.map(asWritten), ...pluginServers(plugins)]),
      resolveLaunch: (...args) => inWindow(resolveLaunch, ...args),
      onSpawned: (child) => host.programs.watch(child),
      // The setting is in minutes: 5 gives 300,000 ms.
      idleTimeout: () => inWindow(() => settings.get().lspIdleShutdownMinutes * MINUTE_MS),
      // Answers with a path that may be read, or null. For a copy the real path decides, so a link
      // in it that points outside gives null. Anything thrown, such as for a missing file, becomes
      // null too.
      resolveInside(path) {
        try {
          if (copy) {
            const real = realpathSync(path);
            return isInsideFsPath(real, copy.directory) ? real : null;
          }
          return inWindow(() => access.assert(path, 'read'));
        } catch {
          return null;
        }
      },
      pythonRefactor: collaborators.createPythonRefactor(page, copy),
      fetch: (url, options) => fetch(url, options),
      markdownWorker: host.worker('markdown-tokens'),
      runtime: {
        isPackaged: shell.info.packaged,
        appPath: shell.getPath('app'),
        resourcesPath: shell.getPath('resources'),
        userDataPath: host.userDataDirectory,
        environment: person.variables,
        pathWithUserToolDirectories: person.user.pathWithUserToolDirectories,
      },
    });
  }

  // Only looks, and never creates. A disposed room counts as having no services, even if they are
  // still stored there.
  function resourcesOf(page: Page): WindowLanguageServices | undefined {
    const room = rooms.resourcesOf(page);
    return room?.lsp instanceof WindowLanguageServices && !room.disposed ? room.lsp : undefined;
  }

  // Creates the services if the room has none, and stores them for `resourcesOf` to find. The room
  // must be current first, so no servers start for a page life that has ended.
  function resourcesFor(page: Page): WindowLanguageServices {
    const room = rooms.resourcesFor(page);
    room.assertCurrent();
    const services = resourcesOf(page) ?? new WindowLanguageServices(page, (ports) => createLspManager(page, ports));
    room.lsp = services;
    return services;
  }

  registerLspIpc(host.channels, {
    resourcesFor,
    resourcesOf,
    assertReadablePath: (path) => access.assert(path, 'read'),
    assertReadableEntry: (path) => access.assertEntry(path, 'read'),
  });
  return {
    managerFor: (page) => resourcesFor(page).manager,
    // This manager isn't stored in the room, so `onFilesChanged` and `revoke` below don't reach
    // it. Its ports swallow what a window would be told and decline edits.
    createCopyManager(page, { origin, directory }) {
      const silent = { onDiagnostics: () => undefined, onProviderState: () => undefined, applyEdit: async () => false };
      // `resolveInside` compares real paths, so the directory must be real as well. On macOS
      // `/tmp` is a link to `/private/tmp`, and a copy named by the short path would seem to
      // contain none of its files.
      return createLspManager(page, silent, { origin, directory: realpathSync(directory) });
    },
    // A window that has used no language server has no manager, and the change of files doesn't
    // start one.
    onFilesChanged: (page, events) => resourcesOf(page)?.manager.filesChanged(events),
    revoke: { serviceProcesses: ({ page, pluginId }) => resourcesOf(page)?.manager.stopPluginServers(pluginId) },
  };
}

/** A settings file can't pass its server off as a plugin's. */
function asWritten({ languages: _languages, ...config }: LanguageServerConfig): LanguageServerConfig {
  return config;
}

/**
 * Appends to the bundles that the launch already names: `[a]` and `[b, c]` give `[a, b, c]`. A
 * value that isn't a list is replaced. The launch passed in stays unchanged, and with nothing to
 * add it is returned as it is.
 */
function withBundles(launch: LanguageServerLaunch, more: readonly string[]): LanguageServerLaunch {
  if (more.length === 0) return launch;
  const { bundles, ...options } = launch.initializationOptions ?? {};
  const own: unknown[] = Array.isArray(bundles) ? bundles : [];
  return { ...launch, initializationOptions: { ...options, bundles: [...own, ...more] } };
}
