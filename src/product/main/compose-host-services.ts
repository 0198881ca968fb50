/*
 * Wires the product's host services into the host and returns them as a feature, with hooks for a
 * released window, a revoked plugin and the shutdown. Quorvane, the SSH agent and the managed
 * runtime are made at once. The native services wait for their first call, because they need the
 * host services feature, which may not be loaded during composition. Composing also has side
 * effects: it fills in `http.managedRuntime` and registers a handler for terminal launches.
 */
import path from 'node:path';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { MANAGED_OPENCODE_NATIVE_PROFILE_ID } from '#contracts/plugin-api/native/profile-vocabulary.ts';
import { isManagedAgentRuntimeUrl } from '#contracts/shared/product/managed-runtime.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { HostFeature } from '#core/main/bootstrap/feature.ts';
import { managedRuntimeRegistry, managedRuntimeRoot } from '#core/main/bootstrap/plugin-ports.ts';
import type { HostServicesFeature } from '#core/main/bootstrap/plugins/services/compose-host-services.ts';
import type { PluginHttp } from '#core/main/bootstrap/plugins/services/compose-http.ts';
import type { PluginProcessRights } from '#core/main/bootstrap/plugins/compose-process-rights.ts';
import type { PluginStorage } from '#core/main/bootstrap/plugins/compose-storage.ts';
import type { PluginHostServices } from '#core/main/bootstrap/plugins/feature.ts';
import type { ManagedRuntimeHost } from '#core/main/ipc/plugins/packages/package-contract.ts';
import { readProductRemoteCredential } from '#core/main/plugin-host/secrets/product-credential.ts';
import type { PermissionHostServiceCall } from '#core/main/plugin-host/services/calls/dispatchers.ts';
import { createPluginHostRuntimePorts } from '#core/main/plugin-host/services/calls/managed-runtime.ts';
import { ManagedOpencodeHost } from './managed-runtime/host.ts';
import { managedOpencodeNativeProfileAdmitted } from './managed-runtime/profile.ts';
import { routeManagedRuntime } from './managed-runtime/routes.ts';
import { createProductNativeHostServices, type ProductNativeHostServices } from './native-services/native-services.ts';
import { createRunSshAdd } from './native-services/ssh-add.ts';
import { PluginSshAgentHostService, type SshAddContinuation } from './native-services/ssh-agent.ts';
import { createProductHostServices } from './quorvane/services.ts';

/**
 * The parts made elsewhere that this one builds on. The two functions are called when a service
 * needs them, not during composition.
 */
export interface ProductServiceNeighbours {
  readonly http: PluginHttp;
  readonly storage: PluginStorage;
  readonly processRights: PluginProcessRights;
  /** There in every call of a host service. */
  readonly hostServices: () => HostServicesFeature | undefined;
  readonly managedRuntimeHost: () => Promise<ManagedRuntimeHost>;
}

/** Asks in the window that the plugin called from. */
function createQuestions(host: PluginHostServices, sshAgent: PluginSshAgentHostService) {
  // True only for a clear yes in a window that still exists. The page is checked after the answer,
  // since it can be destroyed while the question is open.
  const ask = async (page: Page, title: string, hint: string, accept: string, detail?: string): Promise<boolean> => {
    const options = [
      { id: 'yes', label: accept, primary: true },
      { id: 'no', label: t('product.cancel') },
    ];
    // Dismissing the question counts as no. `detail` is left out when there is none, instead of
    // being passed as undefined.
    const question = { title, hint, options, dismissId: 'no', ...(detail !== undefined && { detail }) };
    return (await host.contexts.run(page, () => host.questions.ask(question))) === 'yes' && !page.destroyed;
  };
  return {
    // Words the question for the kind of permission. Only the one for an SSH key names the key, as
    // the detail.
    allowed({ sender, pluginId, input }: PermissionHostServiceCall, what: 'usage' | 'ssh-key'): Promise<boolean> {
      // Without a manifest the plugin is shown by its id.
      const plugin = resolveLocalizedText(host.manager.localizedManifest(pluginId)?.name ?? { literal: pluginId });
      if (what === 'usage') {
        return ask(sender, t('product.usageTitle', { plugin }), t('product.usageHint'), t('product.allow'));
      }
      const key = sshAgent.displayNameOf(input);
      return ask(sender, t('product.sshKeyTitle'), t('product.sshKeyHint', { plugin }), t('product.addKey'), key);
    },
    // Opens a terminal for the passphrase after a yes. A no ends it without an error.
    async offerTerminal(page: Page, launch: SshAddContinuation): Promise<void> {
      const open = t('product.openTerminal');
      if (!(await ask(page, t('product.passphraseTitle'), t('product.passphraseHint'), open))) return;
      host.terminalLaunches.openHostTerminal(page, launch, t('product.sshAddTerminal'));
    },
  };
}

function composeRuntime(host: PluginHostServices, neighbours: ProductServiceNeighbours): ManagedOpencodeHost {
  const { manager, person, processes } = host;
  // The environment is copied once here, with its own PATH, so later changes to the person's
  // variables do not reach it. Identity, registry, profile and root are functions and are worked
  // out at each call.
  return new ManagedOpencodeHost({
    spawn: processes.spawnSupervisedProcess,
    fetch: (url, options) => fetch(url, options),
    keeper: [process.execPath, path.join(host.built, 'runtime/agent-keeper.mjs')],
    environment: { ...person.variables, PATH: person.user.pathWithUserToolDirectories(person.variables['PATH']) },
    identity: async () => (await neighbours.managedRuntimeHost()).inspectOpenCode(),
    registry: (owner) => managedRuntimeRegistry(host, owner),
    // Resolves the profile at each call, so the answer follows the manifest and the policy of that
    // moment.
    nativeProfile: (pluginId, config) =>
      managedOpencodeNativeProfileAdmitted(
        manager.resolveNativeProfile(pluginId, MANAGED_OPENCODE_NATIVE_PROFILE_ID),
        pluginId,
        process.platform,
        config,
        manager.composition.policy,
      ),
    privateListeners: neighbours.processRights.listeners,
    root: (pluginId) => managedRuntimeRoot(host, pluginId),
  });
}

/** The host services of the product: Quorvane, the SSH agent, readings of quota, and the agent runtime. */
export function composeProductServices(host: PluginHostServices, neighbours: ProductServiceNeighbours): HostFeature {
  const { manager, plugins, settings, homeDirectory: homeDir, windowOwnerId } = host;
  const { http, storage, processRights } = neighbours;
  // Wrapped in a function so that the method keeps its `this` when it is handed on.
  const onDispatchedEffect = (pluginId: string): void => plugins.onDispatchedEffect(pluginId);
  // Turns a feature that is not loaded yet into an error with a name. Call it from within a
  // service call; during composition it may throw.
  const hostServices = (): HostServicesFeature => {
    const loaded = neighbours.hostServices();
    if (!loaded) throw new Error('host_services_unavailable');
    return loaded;
  };

  const quorvane = createProductHostServices({
    plugins: manager,
    hostSourceParser: (pluginId, codecId) => plugins.hostSourceCodec(pluginId, codecId),
    // Read at each call, so changed settings count at once. A plugin without settings has an empty
    // configuration.
    readConfig: (pluginId) => settings.get().plugins[pluginId]?.config ?? {},
    // A function, because asking for the effects right here could come before the feature is
    // loaded.
    hostServiceEffects: () => hostServices().effects,
    // Puts the storage coordinates and the manifest lookup in front of the caller's own arguments.
    readProductRemoteCredential: (...credential) =>
      readProductRemoteCredential(
        storage.secrets.coordinates,
        { ...http, manifestFor: (pluginId) => manager.admittedManifest(pluginId) },
        ...credential,
      ),
    homeDir,
    onDispatchedEffect,
  });

  const environment = host.person.variables;
  // Made at once although only the native services call it, because the questions and the shutdown
  // need the same instance.
  const sshAgent = new PluginSshAgentHostService({ homeDir, runSshAdd: createRunSshAdd(() => environment) });
  // Stays undefined until a native service is first called, which the shutdown relies on.
  let native: ProductNativeHostServices | undefined;
  // Makes the native services once and then returns the same ones, with the effects and codecs of
  // the first call. The feature is looked up every time, so a call fails while it is not loaded.
  const nativeServices = (): ProductNativeHostServices => {
    const { effects, codecs } = hostServices();
    return (native ??= createProductNativeHostServices(
      {
        hostServiceEffects: effects,
        plugins: manager,
        sshAgent,
        onDispatchedEffect,
        spawn: host.processes.spawnSupervisedProcess,
        environment,
        ...createQuestions(host, sshAgent),
      },
      codecs,
    ));
  };

  const runtime = composeRuntime(host, neighbours);
  // Undefined when the composition has no gateway. `isHostLaunchSlot` below then answers false for
  // every key.
  const gatewayId = manager.composition.gateway?.source.consumerPluginId;
  // Gateway secrets are resolved by key alone, other secrets by key and scope.
  const runtimePorts = createPluginHostRuntimePorts(runtime, {
    gatewaySecret: (pluginId, key) => processRights.resolveSecret(pluginId, key),
    otherSecret: (pluginId, { key, scope }) => processRights.resolveSecret(pluginId, key, scope),
    prepareGatewaySecret: (pluginId, key) => plugins.prepareTerminalSecret(pluginId, key),
    isHostLaunchSlot: (key) => gatewayId !== undefined && plugins.isHostLaunchSlot(gatewayId, key),
  });
  // Sets fields on the object that the HTTP part already holds. Replacing the object would leave
  // that part with the old one.
  http.managedRuntime.isManagedAgentRuntimeUrl = isManagedAgentRuntimeUrl;
  // The runtime tells its users apart by window and plugin together, so one plugin in two windows
  // counts as two owners.
  http.managedRuntime.routeManagedRuntime = async (page, pluginId, method, url) =>
    routeManagedRuntime(runtime, { ownerId: windowOwnerId(page), pluginId }, method, url);
  // A launch without a plugin cannot belong to the runtime and gets null. Otherwise the token is
  // looked up under the same pair of window and plugin as the routes use.
  host.terminalLaunches.register(({ page, runToken, pluginId }) =>
    pluginId === undefined ? null : runtime.consumeRunToken(runToken, { ownerId: windowOwnerId(page), pluginId }),
  );

  return {
    provides: {
      prepareProductHostService: (grant, pluginId) => quorvane.prepare(grant, pluginId),
      callProductHostServiceDraft: (...call) => quorvane.draft(...call),
      productHostServiceCall: (...call) => quorvane.get(...call),
      // This and the three entries below go through `nativeServices()`, so whichever is called
      // first makes the services.
      callNativeHostService: (...call) => nativeServices().call(...call),
      hostServiceRequiresPermission: (grant) => nativeServices().requiresPermission(grant),
      callNativeHostServicePermission: (call) => nativeServices().permission(call),
      inspectNativeHostService: (grant) => nativeServices().inspect(grant),
      managedAgentRuntime: () => runtimePorts,
    },
    release: { managedRuntime: ({ ownerId }) => runtime.forgetWindow(ownerId) },
    revoke: { managedRuntime: ({ ownerId, pluginId }) => runtime.forget({ ownerId, pluginId }) },
    shutdown: {
      // Ends the runtime in a phase of its own, apart from the services below.
      serviceProcesses: () => runtime.dispose(),
      lifecycle() {
        quorvane.dispose();
        // The native services were given this SSH agent. If they were never made, the left side is
        // undefined and the agent is disposed of directly.
        return native?.dispose() ?? sshAgent.dispose();
      },
    },
  };
}
