/** How a plugin's language server or debug adapter starts: as its own sidecar, or as a program that the product names. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { PluginServerStart } from '#contracts/plugin-api/packages/contributions/servers.ts';
import type { Environment } from '../../platform/process/environment.ts';
import { terminateProcessTreeSettled } from '../../platform/process/process-tree.ts';
import type { LanguageServerLaunch } from '../contract.ts';
import { ADAPTER_STDIO_ARGV_LIMIT, LSP_STDIO_ARGV_LIMIT } from '../limits.ts';
import type {
  NativeCatalogueRow,
  PluginProcess,
  PluginProcessPorts,
  PreparedNativeLaunch,
  SidecarSupervision,
} from './contract.ts';

export interface PluginLaunchPorts extends PluginProcessPorts {
  readonly environment: Environment;
  readonly platform: NodeJS.Platform;
}

interface Declaration {
  readonly pluginId: string;
  /**
   * `ref` is the id of a sidecar or of a native profile, depending on `kind`.
   */
  readonly start: PluginServerStart;
}

/**
 * What differs between a server and an adapter on the native route, so that `nativeLaunch` can
 * serve both.
 */
interface NativeStart {
  /** Begins every refusal. */
  readonly subject: string;
  readonly family: 'language-server' | 'debug-adapter';
  /**
   * Undefined when no row fits the plugin and its declared id, which `nativeLaunch` refuses first
   * of all.
   */
  readonly row: NativeCatalogueRow<never> | undefined;
  /**
   * Limits the row's prefix alone; the last arguments are not counted.
   */
  readonly argvLimit: number;
  readonly lastArguments: readonly string[];
}

/** On this route a program's output reaches the host as it was written. The frames of a sidecar are another protocol. */
export const FORWARDING_STDOUT_ROUTES: readonly string[] = ['domain-text'];

/** The host ends its children by a request, which they answer with code 0, or by closing their input or signalling them. */
export function superviseSidecarExit(child: PluginProcess, supervision: SidecarSupervision): void {
  const onExit = (code: number | null, signal: NodeJS.Signals | null): void => {
    // `killed` tells only of signals sent through `child.kill`, so a SIGTERM that came another way
    // is asked for separately. Code 4 with an open input is reported as 4, and a SIGKILL from
    // elsewhere as null.
    const wasAsked = code === 0 || child.killed || child.stdin.writableEnded || signal === 'SIGTERM';
    if (!wasAsked) supervision.onUnexpectedExit(code);
  };
  // Node emits `exit` once. A child that ended before this call is therefore judged by the codes
  // it left behind, or its crash would go unnoticed.
  if (child.exitCode === null && child.signalCode === null) child.once('exit', onExit);
  else onExit(child.exitCode, child.signalCode);
}

/**
 * Ties the child to the plugin's permission: losing it ends the whole process tree, and the
 * closing of the child lets the watch go. A supervision without `whileAllowed` leaves nothing to
 * release.
 */
function endWithPermission(child: PluginProcess, supervision: SidecarSupervision): void {
  const release = supervision.whileAllowed?.(() => {
    // With its input closed, the end counts as no crash.
    child.stdin.end();
    return terminateProcessTreeSettled(child, true);
  });
  child.once('close', () => release?.());
}

/**
 * Takes the lease and the supervision once and starts nothing yet. Every later `spawn` shares
 * them, but holds and rechecks the script for itself.
 */
async function sidecarLaunch({ pluginId, start }: Declaration, ports: PluginLaunchPorts) {
  const lease = await ports.prepareSidecarLaunch(pluginId, start.ref);
  const supervision = ports.sidecarSupervision(lease);
  const { scriptPath, digest } = lease;
  const env = { ...ports.environment };
  const isWindows = ports.platform === 'win32';

  async function startIn(cwd: string): Promise<PluginProcess> {
    // Held before the first recheck and until the second is over, so that the script stays as it
    // was checked. The `finally` gives it back on every way out.
    const hold = await ports.holdSidecarScript(scriptPath, digest);
    let child: PluginProcess | undefined;
    try {
      await supervision.recheck();
      const launcher = isWindows ? ports.nativeSidecarLauncher() : null;
      // Without a launcher, Windows takes the plain route as well. Elsewhere `detached` makes the
      // child the leader of its own process group.
      child = launcher
        ? ports.spawnWindowsProtectedSidecar({ launcher, scriptPath, digest, args: [], cwd, env, pipeStdin: true })
        : spawn(process.execPath, [scriptPath], { cwd, env, stdio: 'pipe', detached: !isWindows, windowsHide: true });
      // `once` also rejects on an `error` event, so a failed start, for instance in a folder that
      // does not exist, lands in the catch below.
      await once(child, 'spawn');
      // The script or the permission may have changed while the process started. The exit is
      // supervised only after this check, so a child that is ended for failing it is not reported
      // as a crash.
      await supervision.recheck();
      superviseSidecarExit(child, supervision);
      endWithPermission(child, supervision);
      return child;
    } catch (error) {
      // A child that failed to start has no pid, and there is nothing to end.
      if (child?.pid !== undefined) await terminateProcessTreeSettled(child, true);
      throw error;
    } finally {
      await hold.close();
    }
  }
  return { source: 'plugin', kind: 'script', command: scriptPath, args: [], env, spawn: startIn } as const;
}

/**
 * Makes every refusal before anything is prepared, so a refused launch leaves nothing to dispose
 * of. The preparation precedes the `spawn` call because its environment is part of the answer.
 */
async function nativeLaunch({ pluginId, start }: Declaration, native: NativeStart, ports: PluginLaunchPorts) {
  const { subject, family, row, argvLimit, lastArguments } = native;
  const { platform, environment } = ports;
  if (!row) throw new Error(`${subject} names no product ${family} catalogue row`);
  const profile = ports.resolveNativeProfile(pluginId, start.ref, platform);
  if (!profile.ok) throw new Error(`${subject}: ${profile.code} — ${profile.detail}`);
  if (profile.requiresSignature) throw new Error(`${subject} requires a signed profile`);
  const { command, argvPrefix = [] } = row;
  if (argvPrefix.length > argvLimit) throw new Error(`${subject} declares too many argv rows`);
  // A profile without an output route gives the text `undefined`, which is not on the list and is
  // refused like any other.
  const route = String(profile.authority?.output?.stdout);
  if (!FORWARDING_STDOUT_ROUTES.includes(route))
    throw new Error(`${subject} needs a signed profile whose stdout reaches MAIN, got ${route}`);
  const launch = { stdin: '' };
  const { refusal } = ports.admitServiceNativeProfile({ pluginId, framed: false, launch, pinned: profile, platform });
  // The boundary's code is the closer reason and goes first: `no` with the boundary code `why` is
  // reported as `why`.
  if (refusal) throw new Error(`${subject} refused its native profile: ${refusal.boundary?.code ?? refusal.code}`);

  // With the prefix `--stdio` and the root `/w`, a server gets `--stdio /w` and an adapter just
  // `--stdio`.
  const args = [...argvPrefix, ...lastArguments];
  const prepared: PreparedNativeLaunch = await ports.prepareServiceNativeLaunch(
    profile,
    launch,
    {},
    {},
    environment,
    platform,
  );
  // Its own failure is swallowed: it must neither hide the error of a failed start nor become an
  // unhandled rejection after an exit.
  const dispose = (): Promise<void> => prepared.dispose().catch(() => {});
  async function startPrepared(): Promise<PluginProcess> {
    try {
      const child = await ports.spawnServiceProcess({ command, args, launch, prepared });
      // A process that has already ended emits no further `exit`, so its preparation is disposed
      // of at once.
      if (child.exitCode === null && child.signalCode === null) child.once('exit', () => void dispose());
      else await dispose();
      return child;
    } catch (error) {
      await dispose();
      throw error;
    }
  }
  return { source: 'plugin', kind: 'custom', command, args, env: prepared.env, spawn: startPrepared } as const;
}

export async function resolvePluginLanguageServerLaunch(
  declaration: Declaration & { readonly serverId: string },
  rootPath: string,
  ports: PluginLaunchPorts,
): Promise<LanguageServerLaunch> {
  const { pluginId, serverId, start } = declaration;
  // The root is not passed on here: a sidecar gets its working directory from whoever calls
  // `spawn`.
  if (start.kind === 'sidecar') return await sidecarLaunch(declaration, ports);
  const native: NativeStart = {
    subject: `Language server ${serverId} of ${pluginId}`,
    family: 'language-server',
    row: ports.nativeLanguageServerCatalogue().find((row) => row.packageId === pluginId && row.serverId === serverId),
    argvLimit: LSP_STDIO_ARGV_LIMIT,
    lastArguments: [rootPath],
  };
  return await nativeLaunch(declaration, native, ports);
}

/** An adapter learns its paths through its protocol, so it gets neither a root nor a working directory. */
export async function resolvePluginDebugAdapterLaunch(
  declaration: Declaration & { readonly adapterId: string },
  ports: PluginLaunchPorts,
): Promise<{ readonly spawn: () => Promise<PluginProcess> }> {
  const { pluginId, adapterId, start } = declaration;
  if (start.kind === 'sidecar') {
    const sidecar = await sidecarLaunch(declaration, ports);
    // A sidecar start needs some directory, so the host's own is given.
    return { spawn: () => sidecar.spawn(process.cwd()) };
  }
  const native: NativeStart = {
    subject: `Debug adapter ${adapterId} of ${pluginId}`,
    family: 'debug-adapter',
    row: ports.nativeDebugAdapterCatalogue().find((row) => row.packageId === pluginId && row.adapterId === adapterId),
    argvLimit: ADAPTER_STDIO_ARGV_LIMIT,
    lastArguments: [],
  };
  // Only `spawn` is handed on. The command and arguments are already bound in it, and the
  // configured adapter keeps its own fields.
  return { spawn: (await nativeLaunch(declaration, native, ports)).spawn };
}
