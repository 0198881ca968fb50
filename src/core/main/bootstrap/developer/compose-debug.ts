/*
 * Keeps one debugging object per page and connects it to adapters, launch environments, file
 * permissions and Java's language server. The object is made on the first request and found again
 * in a map, which also decides whose events still reach the page. A launch is completed with an
 * adapter type and the window's environment before it starts. Sessions end when the window is
 * released, when a plugin's processes are revoked for a reason other than release, or at shutdown.
 */
import { debugChannels } from '#contracts/shared/channels/developer/debug.ts';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { runConcurrentCleanup } from '#core/shared/lifecycle/cleanup-sequence.ts';
import type { DebugCollaborators } from '../../developer/debug/contract.ts';
import { withAdapterType } from '../../developer/debug/launch/generated-launch.ts';
import { prepareDebugLaunchConfiguration } from '../../developer/debug/launch/launch-environment.ts';
import type { DebugManager } from '../../developer/debug/manager.ts';
import type { ProtocolRuntime } from '../../developer/debug/protocol/connection.ts';
import type { PrepareLaunch } from '../../ipc/developer/debug-ports.ts';
import { registerDebugIpc } from '../../ipc/developer/register-debug-ipc.ts';
import { WindowDebugging } from '../../ipc/developer/window-debugging.ts';
import { javaDebuggingThrough } from '../../language-services/java-debug.ts';
import {
  launchOfPluginAdapter,
  pluginAdapterCommand,
  pluginAdapters,
} from '../../language-services/plugins/contributions.ts';
import type { DeveloperWorkflowFeature } from './compose-developer-workflow.ts';
import type { LanguageServicesFeature } from '../compose-language-services.ts';
import type { HostFeature, HostServices, LazyFeature } from '../feature.ts';
import { pluginLaunchPorts } from './tool-ports.ts';

/**
 * What other parts of the host may use: the manager of a page's sessions, and the preparation that
 * turns a configuration into one ready to launch.
 */
export interface DebugFeature extends HostFeature {
  /** For the host's own tools. Don't keep it: it ends with that life of the page. */
  readonly debugFor: (page: Page) => DebugManager;
  readonly prepareLaunch: PrepareLaunch;
}

/** The windows' debug sessions. Each window's end with that life of its page. */
export function composeDebug(
  host: HostServices,
  protocolRuntime: ProtocolRuntime,
  { workflowFor, resolveUserTool, forDebugging }: DeveloperWorkflowFeature,
  languages: LazyFeature<LanguageServicesFeature>,
  given: Pick<DebugCollaborators, 'tests' | 'taskOwner'> = {},
): DebugFeature {
  const { access, settings } = host;
  const { resolveAdapterLaunch } = forDebugging;
  const plugins = pluginLaunchPorts(host);
  // Holds its pages strongly, so an entry stays until `releaseWindow` takes it out.
  const windows = new Map<Page, WindowDebugging>();
  // Adapters from the settings for that root come first, then those of the plugins. The list is
  // built at each call and so follows changes to either.
  const adapters = (root: string) => [...settings.getFor(root).debugAdapters, ...pluginAdapters(plugins)];

  function debuggingFor(page: Page): WindowDebugging {
    const known = windows.get(page);
    if (known) return known;
    // Throws for a page whose room is no longer current, before anything is made that nobody would
    // release.
    host.rooms.resourcesFor(page).assertCurrent();
    const debugging: WindowDebugging = new WindowDebugging({
      protocolRuntime,
      adapters,
      async resolveAdapterLaunch(chosen, configuration, ...rest) {
        // A plugin's adapter takes precedence and gets the configuration unchanged. When the
        // chosen one belongs to no plugin, the developer workflow resolves it, with the page added
        // since it keeps its adapters per window.
        const adapter = await launchOfPluginAdapter(chosen, plugins);
        return adapter ? { adapter, configuration } : await resolveAdapterLaunch(page, chosen, configuration, ...rest);
      },
      launchEnvironment: (root) => workflowFor(page).inheritedEnvironment(root),
      onSpawned: (child) => host.programs.watch(child),
      // Gives back the canonical path after checking the right to read. The path as it was passed
      // in is not what the debugger goes on with.
      authorize: (path, root) => access.resolveWithin(path, root, 'read').canonicalPath,
      java: javaDebuggingThrough(async () => (await languages.load()).managerFor(page).javaDebugPorts()),
      emit(events) {
        // A page that was loaded anew knows nothing of the sessions of its former life.
        if (windows.get(page) === debugging) sendEvent(page, debugChannels.onDebugEvent, events);
      },
    });
    windows.set(page, debugging);
    return debugging;
  }

  // The entry leaves the map before the wait. Events sent while the sessions are closing then fail
  // the check in `emit`, and a new request for this page gets a fresh object, not the one being
  // disposed of. An unknown page is a no-op.
  async function releaseWindow(page: Page): Promise<void> {
    const debugging = windows.get(page);
    windows.delete(page);
    await debugging?.manager.dispose();
  }

  function stopPluginSessions(page: Page, pluginId: string): Promise<void> | undefined {
    const manager = windows.get(page)?.manager;
    // A session belongs to the plugin when its adapter command is the one derived from the
    // plugin's id. Two sessions of this plugin and one of another leave two to stop, at the same
    // time. Without a debugging object for the page the result is undefined, and none is made just
    // to stop it.
    const own = manager?.sessions().filter(({ adapterCommand }) => adapterCommand === pluginAdapterCommand(pluginId));
    return (
      own &&
      runConcurrentCleanup(
        'Plugin debug cleanup',
        own.map(
          ({ id }) =>
            () =>
              manager?.stop(id),
        ),
      )
    );
  }

  // The type is filled in from the same adapter list that the channels use. The page's workflow
  // then supplies the environment, and the signal lets the caller give up.
  const prepareLaunch: PrepareLaunch = async (page, configuration, root, signal) =>
    await prepareDebugLaunchConfiguration(
      withAdapterType(configuration, adapters(root)),
      root,
      workflowFor(page),
      signal,
    );

  registerDebugIpc(host.channels, {
    ...given,
    debuggingFor,
    prepareLaunch,
    adapters,
    assertReadablePath: (path) => access.assert(path, 'read'),
    workspaceRoot: (path) => access.workspaceRoot(path),
    execute: host.processes.executeProcess,
    resolveExecutable: resolveUserTool,
  });
  return {
    // Makes the debugging object if the page has none yet, so asking is not free of effect.
    debugFor: (page) => debuggingFor(page).manager,
    prepareLaunch,
    releaseWindow,
    revoke: {
      // A worker that merely ends, as an idle one does, takes no session with it.
      serviceProcesses: ({ page, pluginId, reason }) =>
        reason === 'released' ? undefined : stopPluginSessions(page, pluginId),
    },
    shutdown: {
      // The pages are copied into an array first, because each release deletes from the map. The
      // windows are then cleaned up side by side.
      lifecycle: () =>
        runConcurrentCleanup(
          'Debug cleanup',
          [...windows.keys()].map((page) => () => releaseWindow(page)),
        ),
    },
  };
}
