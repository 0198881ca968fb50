/*
 * Turns a configured debug adapter into a launch that can be started, from a program that the
 * person already has or from an installation that the application manages. DebugAdapterResolver
 * gets both ways as functions, and its result is completed here. For the browser adapter a browser
 * is then probed and written into the configuration. The managed resolvers and the Java bundle
 * share one DeveloperToolManager, which is made when it is first needed.
 */
import type { DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { ConfiguredDebugAdapter } from '#contracts/shared/settings/snapshot.ts';
import { BROWSER_DEBUG_ADAPTER_ID } from '#core/shared/developer/default-debug-adapters.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import type { ResolvedDebugLaunch } from '../contract.ts';
import { browserDapLaunchConfiguration } from '../launch/browser-launch.ts';
import { DebugAdapterResolver } from './adapter-resolver.ts';
import {
  browserDebugAvailability,
  browserExecutableCandidates,
  type BrowserProbePorts,
  verifiedBrowserTargets,
} from './browsers.ts';
import { developerToolDefinition } from './catalog.ts';
import {
  developerToolError,
  type DeveloperToolSource,
  throwIfCancelled,
} from '../../../language-services/packages/developer-tools.ts';
import { verifyExternalAdapter } from './external-adapter.ts';
import {
  createManagedResolvers,
  type ManagedResolverPorts,
  type ResolutionContext,
  resolveJsDebugEntry,
} from './managed-resolvers.ts';
import { DeveloperToolManager } from './tool-manager.ts';

export interface ManagedAdapterPorts
  extends DeveloperToolSource, ManagedResolverPorts, Pick<BrowserProbePorts, 'browserVersionInfo'> {
  /** Where the programs of a root are looked up and probed; the host's own variables without it. */
  readonly env?: (workspaceRoot: string | undefined) => Promise<Environment>;
}

export interface ManagedDebugAdapters {
  /** The adapter as it can be started, and for a browser's the configuration with a verified browser. */
  resolveAdapterLaunch(
    adapter: ConfiguredDebugAdapter,
    configuration: DebugLaunchConfiguration,
    context: ResolutionContext,
  ): Promise<ResolvedDebugLaunch>;
  /** The archive that the Java language server loads to become a debug adapter. */
  javaDebugBundle(signal?: AbortSignal): Promise<string>;
  invalidate(): void;
  /** Resolutions are not cancelled: they follow the signals of their starts. */
  dispose(): void;
}

export function createManagedDebugAdapters(ports: ManagedAdapterPorts): ManagedDebugAdapters {
  const { platform = process.platform } = ports;
  // Ends the requests for the Java bundle, which need not have a signal of their own.
  const ended = new AbortController();
  let made: Promise<DeveloperToolManager> | undefined;
  // Keeps the promise rather than the finished manager, so that callers who arrive while the
  // catalog is loading share one manager.
  const manager = (): Promise<DeveloperToolManager> =>
    (made ??= ports.catalog().then((catalog) => new DeveloperToolManager({ ...ports, catalog })));

  // The environment is fetched once and then handed out by a plain function, so the lookup and the
  // probe of one start work with the same variables.
  async function probePorts({ workspaceRoot }: ResolutionContext) {
    const env = (await ports.env?.(workspaceRoot)) ?? process.env;
    return { ...ports, env: () => env };
  }

  const resolver = new DebugAdapterResolver({
    ensureManaged: createManagedResolvers(ports, manager),
    async compatibleOnPath(adapter, context) {
      try {
        return await verifyExternalAdapter(adapter, await probePorts(context), platform, context.signal);
      } catch {
        // A probe that fails just means that no usable program was found. A cancellation must
        // still get out, or the start would go on as if the program were missing.
        throwIfCancelled(context.signal);
        return null;
      }
    },
  });

  async function withBrowser(configuration: DebugLaunchConfiguration, context: ResolutionContext) {
    const probing = await probePorts(context);
    const wanted = configuration['browser'];
    // Filtered before the probing, so that no program of another browser is started.
    const candidates = browserExecutableCandidates(platform, probing.env()).filter(({ target }) => target === wanted);
    const installed = await verifiedBrowserTargets(candidates, probing, platform, context.signal);
    const availability = browserDebugAvailability(wanted, {
      platform,
      adapterVerified: true,
      declaredTargets: ['chrome', 'msedge'],
      installedTargets: installed.map(({ target }) => target),
    });
    // The first verified browser wins, so the order of the candidates decides between several.
    const launch = browserDapLaunchConfiguration(configuration, installed[0]?.executablePath ?? '');
    if (availability.state === 'available' && launch) return launch;
    // A browser can be available while the configuration still yields no launch. That case has no
    // reason of its own and is told as "target-not-declared".
    const reason = availability.state === 'available' ? 'target-not-declared' : availability.reason;
    const browser = wanted === 'msedge' ? 'Microsoft Edge' : 'Google Chrome, Chromium';
    const message =
      reason === 'browser-not-installed'
        ? t('developerTools.browserMissing', { browser })
        : t('developerTools.browserUnsupported', { reason });
    throw developerToolError('VORN_DEVTOOL_TARGET_UNSUPPORTED', message);
  }

  return {
    async resolveAdapterLaunch(configured, configuration, context) {
      // The advice covers only the resolver's failures. withBrowser throws one of the same codes,
      // and inside this catch a missing browser would be explained as a missing adapter.
      const adapter = await resolver.resolve(configured, context).catch((error: unknown) => {
        throw withAdvice(error, configured);
      });
      const isBrowser = adapter.id === BROWSER_DEBUG_ADAPTER_ID;
      return { adapter, configuration: isBrowser ? await withBrowser(configuration, context) : configuration };
    },
    async javaDebugBundle(given) {
      // Whichever ends first, the caller's signal or dispose(), cancels the request.
      const signal = AbortSignal.any(given ? [given, ended.signal] : [ended.signal]);
      const tools = await manager();
      const { root } = await tools.ensure('java-debug', undefined, signal);
      const { recipe } = developerToolDefinition(tools.catalog, 'java-debug');
      // Also narrows the type, since only a recipe of this kind is known to have the `entry` used
      // below.
      if (recipe.kind !== 'jdtls-bundle') throw new Error('Java debug bundle recipe is invalid');
      // The signal may have fired while the installation was finishing, and a cancelled caller
      // must not get a path.
      throwIfCancelled(signal);
      return resolveJsDebugEntry(root, recipe.entry);
    },
    invalidate: () => resolver.invalidate(),
    dispose: () => ended.abort(),
  };
}

/** An adapter that is neither installed nor to be had: the failure first says how the person gets it. */
function withAdvice(error: unknown, { id, label, command }: ConfiguredDebugAdapter): unknown {
  const code = errorCode(error);
  // Only these two codes mean that the application can't provide the adapter. Others, such as a
  // cancellation or a failed installation, pass unchanged, because advice on installing would
  // mislead there.
  if (code !== 'VORN_DEVTOOL_TARGET_UNSUPPORTED' && code !== 'VORN_DEVTOOL_RUNTIME_INCOMPATIBLE') return error;
  const advice =
    id === 'debugpy' || id === 'delve'
      ? t(`developerTools.${id}Missing`)
      : t('developerTools.adapterMissing', { label, command });
  // The code stays the same for callers that test it, and the first error becomes the cause. For
  // debugpy the text reads like "… pip install debugpy … (Managed debugpy needs a selected Python
  // interpreter)".
  return developerToolError(code, `${advice} (${(error as Error).message})`, error);
}
