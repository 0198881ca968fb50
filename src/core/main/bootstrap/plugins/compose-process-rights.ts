/*
 * Decides what a plugin may start and which secrets its processes get. It creates the quota, the
 * private listeners and the signed terminal launches, and hands them to later features along with
 * a set of mutable hooks that refuse or do nothing until replaced. Terminals and language services
 * reach the same rules through `provides`. For a secret that the host holds, `prepareSecret` has
 * to finish before `resolveSecret` is asked, because the latter is synchronous and can't wait.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { pluginFreeSecretScope } from '#contracts/plugin-api/packages/contributions/settings.ts';
import { isPluginSecretKey, pluginSecretSlotForKey } from '#contracts/plugin-api/secrets/slots.ts';
import type { SidecarResponse } from '#contracts/plugin-api/sidecars/answers.ts';
import type { SidecarEndpoint } from '#contracts/plugin-api/sidecars/network-endpoints.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { OpenLeaseSession, VerifyLease } from '../../ipc/terminal/native-contract.ts';
import type { PluginProcess } from '../../language-services/plugins/contract.ts';
import { childEnd } from '../../platform/process/child-end.ts';
import { spawnDirectly } from '../../platform/process/supervised-child.ts';
import { PluginPrivateListenerSupervisor } from '../../plugin-host/runtime/listeners/supervisor.ts';
import {
  PluginNativeRunError,
  type NativeOwner,
  type NativeProjectorClient,
  type PrivateFileWriter,
} from '../../plugin-host/runtime/native/contract.ts';
import { locateCommand } from '../../plugin-host/runtime/native/launch/locate.ts';
import { requireNativeLaunch } from '../../plugin-host/runtime/native/launch/plan.ts';
import { SignedTerminalLaunches } from '../../plugin-host/runtime/native/launch/terminal-launches.ts';
import { PluginProcessQuota } from '../../plugin-host/runtime/native/quota.ts';
import type { ResolveSidecarBinding } from '../../plugin-host/runtime/sidecars/calls/secret-slots.ts';
import { admitServiceNativeProfile, type NativeProfile } from '../../plugin-host/runtime/sidecars/launch/admission.ts';
import { prepareServiceNativeLaunch } from '../../plugin-host/runtime/sidecars/launch/environment.ts';
import {
  pluginSidecarNativeLauncherPath,
  spawnWindowsProtectedSidecar,
} from '../../plugin-host/runtime/sidecars/launch/protected-launcher.ts';
import { PluginSidecarProcessLaunch } from '../../plugin-host/runtime/sidecars/launch/script-pin.ts';
import { spawnServiceProcess } from '../../plugin-host/runtime/sidecars/launch/spawn.ts';
import type { HostFeature } from '../feature.ts';
import type { PluginCollaborators } from '../plugin-collaborators.ts';
import type { PluginHostServices } from './feature.ts';

/** What later features set, each once, from a feature that loads `withManager`. Until then each refuses, or is none. */
export interface PluginProcessHooks {
  privateFiles: PrivateFileWriter;
  projector: () => NativeProjectorClient | undefined;
  /** The text behind a `SecretRef` or an imported draft that a sidecar call binds. */
  resolveSidecarSecret: (owner: NativeOwner, binding: Parameters<ResolveSidecarBinding>[0]) => Promise<string>;
  /** The local end of a tunnel. With it, no plugin may write such an endpoint into a call itself. */
  resolveEndpoint:
    | ((principal: PluginPrincipal, ownerId: string, handle: PluginRef) => Promise<SidecarEndpoint>)
    | undefined;
  /**
   * Starts out as a rejection, so a process asking for a lease is refused as long as no feature
   * has set this.
   */
  verifyLease: VerifyLease;
  openLeaseSession: OpenLeaseSession;
  /** Sees every answer of a sidecar to its plugin, and says what of it the plugin gets. */
  passSidecarAnswer: (call: AnsweredSidecarCall) => SidecarResponse;
}

export interface AnsweredSidecarCall {
  readonly page: Page;
  readonly pluginId: string;
  readonly processId: string;
  /** As the plugin wrote it, without what the host has filled in. */
  readonly requestBody: string | undefined;
  readonly response: SidecarResponse;
}

export interface PluginProcessRights extends HostFeature {
  readonly hooks: PluginProcessHooks;
  readonly listeners: PluginPrivateListenerSupervisor;
  readonly quota: PluginProcessQuota;
  readonly terminalLaunches: SignedTerminalLaunches;
  /** One of the plugin's stored secrets, for a process of its own. Null when it has none there, or may not use it. */
  readonly resolveSecret: (pluginId: string, key: string, scope?: 'project' | 'machine') => string | null;
  /** Makes a secret ready that the host itself holds; any other is ready as it is. */
  readonly prepareSecret: (pluginId: string, key: string) => Promise<boolean>;
  /**
   * Finds a command on the person's PATH, including their own tool directories.
   */
  readonly locate: (command: string) => Promise<string>;
}

/**
 * Builds a default hook. The error is created at each call, so its stack shows the call that was
 * refused, and it arrives as a rejection, never as a synchronous throw.
 */
function refusing(code: string, detail: string): () => Promise<never> {
  return () => Promise.reject(new PluginNativeRunError(code, detail));
}

/** A plugin's language servers and debug adapters start under the same rules as its services. */
function languageProcessPorts(
  { shell, built }: PluginHostServices,
  locate: PluginProcessRights['locate'],
): Partial<PluginCollaborators> {
  const places = { packaged: shell.info.packaged, resourcesPath: built, appPath: shell.getPath('app') };
  return {
    // `async` turns a synchronous throw from `acquire` into a rejection for callers that only
    // await.
    holdSidecarScript: async (scriptPath, digest) => PluginSidecarProcessLaunch.acquire(scriptPath, digest),
    // Null outside Windows, where no launcher is used.
    nativeSidecarLauncher: () => (process.platform === 'win32' ? pluginSidecarNativeLauncherPath(places) : null),
    // `stdin` is set after the spread, so the child has an input pipe whatever the caller asked
    // for; language servers and debug adapters are spoken to through it.
    spawnWindowsProtectedSidecar: (input) =>
      spawnWindowsProtectedSidecar({ ...input, stdin: true }, spawnDirectly) as PluginProcess,
    admitServiceNativeProfile: (input) =>
      admitServiceNativeProfile({ ...input, pinned: input.pinned as NativeProfile }),
    prepareServiceNativeLaunch: async (profile, ...rest) =>
      prepareServiceNativeLaunch(profile as NativeProfile, ...rest),
    async spawnServiceProcess(input) {
      // The command is located first and replaces the one in the input, so the spawn does not
      // depend on a PATH search of its own.
      const child = await spawnServiceProcess({ ...input, command: await locate(input.command), spawn: spawnDirectly });
      // A child without a pid never started. Node reports the reason later in an event, so this
      // waits for the child's end and throws that error instead of returning a dead process.
      if (child.pid === undefined) throw (await childEnd(child)).error;
      return child as PluginProcess;
    },
  };
}

/** Says what a plugin may start, also to terminals and language services, which can't wait for it to load. */
export function composeProcessRights(host: PluginHostServices): PluginProcessRights {
  const { manager, plugins, person } = host;
  const listeners = new PluginPrivateListenerSupervisor();
  const terminalLaunches = new SignedTerminalLaunches();
  // The manager gets the same supervisor that is returned as `listeners`, so both see the same set
  // of private listeners.
  manager.usePorts({ privateListeners: listeners });

  // PATH is worked out at each call, so a change to the person's variables counts from the next
  // lookup.
  const locate = (command: string): Promise<string> =>
    locateCommand(command, { PATH: person.user.pathWithUserToolDirectories(person.variables['PATH']) });
  // The order of the checks matters. The key's form and the `secrets` permission come first and
  // hold for every kind of secret; then the host's launch slots, then other secrets the host owns,
  // and last the plugin's own stored ones.
  const resolveSecret: PluginProcessRights['resolveSecret'] = (pluginId, key, scope) => {
    const manifest = manager.admittedManifest(pluginId);
    // The name a secret is stored under: key `token` of plugin `sample` is `sample:token`, so
    // equal keys of two plugins don't collide.
    const physical = `${pluginId}:${key}`;
    if (!isPluginSecretKey(key) || !manager.allows(pluginId, 'secrets')) return null;
    if (plugins.isHostLaunchSlot(pluginId, key)) return plugins.hostLaunchSecret(pluginId, key);
    // Comes after the launch slots, which are answered above even if the host owns them. Any other
    // secret the host owns looks to the plugin as if it did not exist.
    if (manager.ports.isHostOwnedSecret(physical)) return null;
    const slot = pluginSecretSlotForKey(manifest, key);
    // A declared slot must hold text and agree with the scope asked for. For a `machine` slot,
    // asking for `project` gives null, while asking without a scope passes and uses `machine`.
    if (slot && (slot.kind !== 'utf8-text' || slot.scope !== (scope ?? slot.scope))) return null;
    // A key without a declared slot takes its layer from the manifest and the scope asked for. If
    // that yields none, the store is not read at all.
    const layer = slot?.scope ?? pluginFreeSecretScope(manifest, scope);
    return layer && host.secrets.get(physical, layer);
  };

  return {
    listeners,
    terminalLaunches,
    quota: new PluginProcessQuota(),
    resolveSecret,
    // An ordinary secret gives true at once. For a host launch slot the answer is that of
    // `prepareTerminalSecret`, so false means the secret could not be made ready.
    prepareSecret: async (pluginId, key) =>
      !plugins.isHostLaunchSlot(pluginId, key) || (await plugins.prepareTerminalSecret(pluginId, key)),
    locate,
    hooks: {
      privateFiles: { materialize: refusing('native_binding_invalid', 'this host writes no private files') },
      projector: () => undefined,
      resolveSidecarSecret: refusing('sidecar_secret_binding_invalid', 'this host holds no such secret'),
      resolveEndpoint: undefined,
      // Until a feature replaces it, the plugin gets each answer exactly as the sidecar gave it.
      passSidecarAnswer: ({ response }) => response,
      verifyLease: refusing('native_cwd_refused', 'this host runs no process in a lease'),
      openLeaseSession: refusing('native_cwd_refused', 'this host opens no terminal in a lease'),
    },
    provides: {
      ...languageProcessPorts(host, locate),
      // Without a named profile the check falls back to `terminal.launch`; the last argument tells
      // `requireNativeLaunch` whether the profile was chosen explicitly.
      requireTerminalLaunch(pluginId, { cwd, profile }) {
        const resolution = manager.resolveNativeProfile(pluginId, profile ?? 'terminal.launch');
        requireNativeLaunch(resolution, 'terminal.launch', cwd, profile !== undefined);
      },
      // Launches are consumed from the same store that the release and revoke steps below clear,
      // so a token of a closed window or a revoked plugin finds nothing.
      consumeSignedTerminalLaunch: (token, ownerId, pluginId) => terminalLaunches.consume(token, ownerId, pluginId),
      resolveTerminalSecret: (pluginId, { key, scope }) => resolveSecret(pluginId, key, scope),
      markTunnelClosureUnknown: (pluginId, _operationId, stopAgain) =>
        void listeners.recordTunnelClosureUnknown(pluginId, stopAgain),
    },
    release: { nativeTerminalLaunches: ({ ownerId }) => terminalLaunches.forgetOwner(ownerId) },
    revoke: { terminals: ({ ownerId, pluginId }) => terminalLaunches.forgetOwner(ownerId, pluginId) },
  };
}
