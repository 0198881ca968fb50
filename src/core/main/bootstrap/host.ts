import path from 'node:path';
import { pathToFileURL } from 'node:url';
import {
  bridgeArguments,
  isAutomationRun,
  readOpenFolderArgument,
} from '#contracts/shared/channels/bridge-arguments.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Shell, ShellWindow } from '#contracts/shared/shell/index.ts';
import { VORN_DARK } from '#core/shared/themes/builtin.ts';
import { ChannelHandlers } from '../ipc/typed/channel-handlers.ts';
import { createWindowWorkspaceIpc } from '../ipc/typed/window-port.ts';
import { createOutsideNavigation, displayHost } from '../windows/navigation.ts';
import { ApplicationQuitCoordinator } from '../windows/quit-coordinator.ts';
import { WorkbenchWindowRegistry } from '../windows/registry.ts';
import { createWorkbenchWindow } from '../windows/workbench-window.ts';
import { WindowStateStore } from '../windows/window-state.ts';
import { WindowWorkspaceContexts } from '../workspace/contexts.ts';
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

/** Builds the host's object graph, registers every channel, then opens the first window. */
export async function startHost({ shell, built, commandLine, environment, metrics }: HostOptions): Promise<void> {
  const registry = new WorkbenchWindowRegistry();
  const contexts = new WindowWorkspaceContexts({
    initialFolder: (page) => registry.initialFolder(page) ?? null,
    projectKey: (folder) => folder ?? '',
  });
  const port = createWindowWorkspaceIpc(
    shell.ipc,
    (page) => registry.windowFor(page),
    contexts,
    (_event, report) => console.error('[ipc]', report.envelope.code, report.envelope.message),
  );
  const channels = new ChannelHandlers(port, (_event, run) => {
    const abort = new AbortController();
    return run({ signal: abort.signal, assertCurrent: () => abort.signal.throwIfAborted() });
  });
  const lifecycles = new WindowLifecycles({
    shell,
    releasePage: async (page) => contexts.retire(page),
    onQuitCancelled: () => quit.onQuitCancelled(),
  });
  lifecycles.registerChannels(channels);
  const quit = new ApplicationQuitCoordinator({
    flushHistory: async () => {},
    disposeHistory: () => {},
    quitApplication: () => shell.quit(),
    windowResourcesReleased: () => lifecycles.allReleased,
    shutDown: () => lifecycles.settleReleases(),
    reportStalledShutdown: (timeoutMs) => console.error(`[quit] the shutdown did not settle within ${timeoutMs} ms`),
  });
  shell.on('before-quit', (event) => {
    lifecycles.onQuitRequested();
    quit.onBeforeQuit(event);
  });
  shell.on('will-quit', (event) => quit.onWillQuit(event));

  const openWindow = (folder: string | null): ShellWindow =>
    createWorkbenchWindow({
      shell,
      pageUrl: pathToFileURL(path.join(built, 'page/index.html')).href,
      page: {
        bridge: path.join(built, 'bridge/bridge.js'),
        bridgeArguments: bridgeArguments({
          homeDir: shell.getPath('home'),
          platform: process.platform,
          telemetryEnabled: false,
          automation: isAutomationRun(commandLine, environment),
          openFolder: folder,
        }),
      },
      background: VORN_DARK.colors.ground,
      store: new WindowStateStore({
        read: () => ({ status: 'absent', value: null }),
        publishSync: () => ({ ok: true }),
      }),
      registry,
      folder,
      lifecycle: (window) => lifecycles.lifecycleOf(window),
      outsideNavigation: (window) =>
        createOutsideNavigation({
          askPerson: async (url) => {
            const answer = await shell.messageBox(
              {
                type: 'question',
                title: 'Vorn',
                message: t('navigation.leaveTitle', { host: displayHost(url) }),
                detail: url,
                buttons: [t('navigation.openInBrowser'), t('navigation.stay')],
                defaultId: 1,
                cancelId: 1,
              },
              window,
            );
            return answer === 0;
          },
          openExternal: (url) => shell.openExternal(url),
        }),
      lockedKey: () => {},
      onStage: (stage) => metrics.reach(stage),
      onConsole: (level, text) => (level === 'error' || level === 'warning') && console.error(`[page] ${text}`),
    });

  await shell.ready();
  openWindow(readOpenFolderArgument(commandLine));
}
