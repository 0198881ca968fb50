import { PRODUCT_POLICY, type ProductPolicy } from '#contracts/shared/product/policy.ts';
import type { Shell, ShellWindow } from '#contracts/shared/shell/index.ts';
import { ApplicationQuitCoordinator } from '../windows/quit-coordinator.ts';
import { type ApplicationFeature, composeApplication } from './compose-application.ts';
import { composePlugins } from './compose-plugins.ts';
import { composeReporting } from './compose-reporting.ts';
import { composeServices, type HostCore } from './compose-services.ts';
import { composeWindows } from './compose-windows.ts';
import type { HostServices } from './feature.ts';
import { joinFeatures } from './features.ts';
import type { HostFeatures } from './host-features.ts';
import { type PluginHostComposition, withPluginHost } from './start/plugin-startup.ts';
import { prepareStart } from './start/prepare-start.ts';
import type { PluginFeatures, ProductNeighbours } from './plugins/feature.ts';
import type { MainStartupMetrics } from './start/startup-metrics.ts';
import { WindowLifecycles } from './window-lifecycles.ts';

/** What a product puts on top of the core's host. */
export interface HostProduct {
  /** The shared record when absent. */
  readonly policy?: ProductPolicy;
  readonly pluginHost?: PluginHostComposition;
  /** Runs after the core's features have joined. */
  readonly joinFeatures?: (
    features: HostFeatures,
    host: HostServices,
    plugins: PluginFeatures & ProductNeighbours,
  ) => void;
}

export interface HostOptions {
  readonly shell: Shell;
  /** The folder with the built page and bridge. */
  readonly built: string;
  readonly commandLine: readonly string[];
  readonly environment: NodeJS.ProcessEnv;
  readonly metrics: MainStartupMetrics;
  readonly product?: HostProduct;
}

export interface RunningHost extends Pick<HostServices, 'reportFailure'> {
  readonly createWindow: (folder: string | null) => ShellWindow;
  /** Reports a failure that nobody handled, where the person allowed that. Settles when the report has left. */
  readonly captureError: (error: unknown) => Promise<void>;
}

/** Leads the close of each window, and the quit, through the features. */
function coordinateEnds({ host, features, channels }: HostCore): WindowLifecycles {
  const { shell } = host;
  const lifecycles = new WindowLifecycles({
    shell,
    releasePage: (page) => features.releasePage(page),
    reportFailure: host.reportFailure,
    onQuitCancelled() {
      quit.onQuitCancelled();
      features.onQuitCancelled();
    },
  });
  lifecycles.registerChannels(channels);
  features.join({ shutdown: { windowReleases: () => lifecycles.settleReleases() } });
  const quit = new ApplicationQuitCoordinator({
    flushHistory: () => features.flushHistory(),
    disposeHistory: () => features.disposeHistory(),
    quitApplication: () => shell.quit(),
    windowResourcesReleased: () => lifecycles.allReleased,
    shutDown: () => features.finishMainShutdown(),
    reportStalledShutdown: (timeoutMs) => console.error(`[quit] the shutdown did not settle within ${timeoutMs} ms`),
  });
  shell.on('before-quit', (event) => {
    lifecycles.onQuitRequested();
    quit.onBeforeQuit(event);
  });
  shell.on('will-quit', (event) => quit.onWillQuit(event));
  return lifecycles;
}

/** Joins every feature, and with them every channel: a page calls from its first moment on. */
export function registerIpcHandlers({ host, features, channels }: HostCore, product: HostProduct): ApplicationFeature {
  const application = features.join(composeApplication(host));
  const plugins = composePlugins(features, host, joinFeatures(features, host));
  product.joinFeatures?.(features, host, plugins);
  const unserved = channels.missing(host.automation);
  // Their calls are refused; everything else can still be used.
  if (unserved.length > 0) console.error(`[ipc] no handler serves ${unserved.join(', ')}`);
  return application;
}

/** Builds the host's object graph, registers every channel, then opens the first window. */
export async function startHost(options: HostOptions, prepared = prepareStart(options)): Promise<RunningHost> {
  const { shell, metrics, product = {} } = options;
  const pluginStartup = withPluginHost(prepared, product.pluginHost);
  const core = composeServices({ ...options, pluginStartup, policy: product.policy ?? PRODUCT_POLICY });
  const { host, features } = core;
  const startupFolder = host.settings.activeWorkspace;
  const lifecycles = coordinateEnds(core);
  const { telemetry, decided } = features.join(composeReporting(host));
  const application = registerIpcHandlers(core, product);
  const createWindow = composeWindows({
    ...host,
    lifecycles,
    metrics,
    telemetryEnabled: () => telemetry.sending,
    lockedKey: application.lockedKey,
    onPageConsole: (level, text) => host.diagnostics.recordPageConsole(level, text),
    fileGiven: (given) => host.access.grant(given, undefined, 'read'),
  });
  application.onSettingsChanged();
  // To start a program holds the host for a while, which costs nothing as long as it waits for the browser.
  void host.person.loginShellAsked();
  await Promise.all([shell.ready(), decided]);
  // A window that was on a large or a second display goes back there.
  await shell.displaysKnown();
  createWindow(startupFolder);
  features.onStarted();
  return { reportFailure: host.reportFailure, createWindow, captureError: (error) => telemetry.captureError(error) };
}
