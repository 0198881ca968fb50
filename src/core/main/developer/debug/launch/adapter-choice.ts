import { extname, isAbsolute, relative } from 'node:path';
import type { DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import type { ConfiguredDebugAdapter } from '#contracts/shared/settings/snapshot.ts';
import { BROWSER_DEBUG_ADAPTER_ID, JS_DEBUG_ADAPTER_ID } from '#core/shared/developer/default-debug-adapters.ts';
import { isInsideFsPath } from '../../../platform/paths/comparable-path.ts';
import { realPathOrParent } from '../../../platform/paths/real-path.ts';
import type { ResolveAdapterLaunch, ResolvedDebugLaunch } from '../contract.ts';
import { codedError, throwIfStartCancelled } from '../errors.ts';
import { browserLaunchConfiguration, browserTargetOfType } from './browser-launch.ts';

/** The adapters of the types that launch files use. */
const ALIASES = new Map([
  ['pwa-node', JS_DEBUG_ADAPTER_ID],
  ['node', JS_DEBUG_ADAPTER_ID],
  ['coreclr', 'netcoredbg'],
  ['lldb', 'codelldb'],
  ['java', 'java-debug'],
  ['php', 'vscode-php-debug'],
]);

/** For a folder or a module, which has no extension to go by. An adapter of the person's own comes first. */
const LAST_ALIASES = new Map([
  ['go', 'delve'],
  ['python', 'debugpy'],
]);

export interface AdapterChoice {
  /** Takes this adapter or none. */
  readonly adapterId?: string | undefined;
  /** Stands in where the configuration names no program. */
  readonly program?: string | undefined;
}

/** In lower case and without its dot. */
export function extensionOf(program: unknown): string {
  return typeof program === 'string' ? extname(program).slice(1).toLowerCase() : '';
}

export function selectDebugAdapter(
  adapters: readonly ConfiguredDebugAdapter[],
  { type, program }: DebugLaunchConfiguration,
  options: AdapterChoice = {},
): ConfiguredDebugAdapter {
  const enabled = adapters.filter((adapter) => adapter.enabled);
  const byId = (id: string | undefined) => enabled.find((adapter) => adapter.id === id);
  const extension = extensionOf(program ?? options.program);
  const isBrowser = browserTargetOfType(type) !== undefined;
  const forcedId = options.adapterId ?? (isBrowser ? BROWSER_DEBUG_ADAPTER_ID : undefined);
  const chosen =
    forcedId === undefined
      ? (byId(ALIASES.get(type)) ??
        byId(type) ??
        enabled.find(({ extensions }) => extensions.some((each) => each.toLowerCase() === extension)) ??
        byId(LAST_ALIASES.get(type)))
      : byId(forcedId);
  if (chosen) return chosen;
  throw codedError(
    'NO_ADAPTER',
    isBrowser
      ? 'The canonical js-debug-browser profile required by this browser configuration is disabled or unavailable'
      : `No debug adapter is configured for .${extension || type} files`,
  );
}

/** The type that a configuration without one has for an adapter. */
export function typeOfAdapter(adapterId: string): string {
  return [...ALIASES, ...LAST_ALIASES].find(([, id]) => id === adapterId)?.[0] ?? adapterId;
}

/** Reduces a browser's launch to what is allowed. With `root`, an absolute web root inside it is accepted. */
export function normalizeDebugLaunchConfiguration(
  adapter: ConfiguredDebugAdapter,
  configuration: DebugLaunchConfiguration,
  root?: string,
): DebugLaunchConfiguration {
  if (adapter.id !== BROWSER_DEBUG_ADAPTER_ID) return configuration;
  const refusal = (message: string): Error => codedError('VORN_DEVTOOL_TARGET_UNSUPPORTED', message);
  const { type, browser, url, webRoot, runtimeExecutable: _neverUsed, ...rest } = configuration;
  if (configuration.request !== 'launch') throw refusal('Browser debug attach is not supported');
  const target = browserTargetOfType(type);
  if (target && browser !== undefined && browser !== target)
    throw refusal('Browser debug type and browser target disagree');
  const launch = browserLaunchConfiguration(configuration.name, {
    target: target ?? browser,
    url: typeof url === 'string' ? url : '',
    webRoot: typeof webRoot === 'string' ? relativeInsideRoot(webRoot, root) : undefined,
  });
  if (!launch) throw refusal('Browser debug requires a supported browser, an http(s) URL and a relative webRoot');
  return { ...rest, ...launch };
}

/**
 * "${workspaceFolder}/x" arrives as an absolute path, spelled as the window does. Inside the root it becomes relative,
 * and empty for the root itself; any other path stays as it is, for its reader to refuse.
 */
function relativeInsideRoot(path: string, root: string | undefined): string {
  if (root === undefined || !isAbsolute(path)) return path;
  const real = realPathOrParent(path);
  return isInsideFsPath(real, root) ? relative(root, real) : path;
}

export interface DebugLaunchPorts {
  adapters(): readonly ConfiguredDebugAdapter[];
  readonly resolveAdapterLaunch?: ResolveAdapterLaunch | undefined;
}

export interface DebugLaunchOptions extends AdapterChoice {
  /** The workspace root. */
  readonly cwd: string;
  readonly admissionId?: string | undefined;
  readonly signal?: AbortSignal | undefined;
}

/** Chooses the adapter and makes it runnable. */
export async function prepareDebugLaunch(
  ports: DebugLaunchPorts,
  given: DebugLaunchConfiguration,
  options: DebugLaunchOptions,
  assertLive: () => void,
): Promise<ResolvedDebugLaunch> {
  const { cwd, admissionId, signal } = options;
  assertLive();
  throwIfStartCancelled(signal);
  const adapter = selectDebugAdapter(ports.adapters(), given, options);
  const configuration = normalizeDebugLaunchConfiguration(adapter, given, cwd);
  const context = admissionId !== undefined && signal ? { admissionId, signal } : undefined;
  const resolved = await ports.resolveAdapterLaunch?.(adapter, configuration, cwd, context);
  throwIfStartCancelled(signal);
  assertLive();
  return resolved ?? { adapter, configuration };
}
