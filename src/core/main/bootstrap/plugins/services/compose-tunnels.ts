/*
 * Registers the tunnel channels and builds the launcher that runs the person's tools, with one
 * secret reader shared by both. Delegated starts cross between two features: startService hands a
 * start to the plugin services, and those call back into the tunnels made here. Tunnels end with
 * their window, with the revocation of their plugin, or with the service processes at shutdown.
 */
import { pluginDataScope } from '#contracts/plugin-api/packages/contributions/settings.ts';
import { pluginSecretSlotForKey } from '#contracts/plugin-api/secrets/slots.ts';
import { registerTunnelIpc, type PluginTunnels } from '../../../ipc/plugins/tunnel-channels.ts';
import type { PluginRootServices } from '../../../ipc/plugins/services/service-root.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import { createNativeUsageToolBindings } from '../../../plugin-host/services/usage/tools.ts';
import { compileTunnelCatalogue } from '../../../plugin-host/tunnels/catalogue.ts';
import type { ReadTunnelSecret } from '../../../plugin-host/tunnels/identity.ts';
import { minimalTunnelEnvironment, TunnelProviderLauncher } from '../../../plugin-host/tunnels/launcher.ts';
import { osListenerOwnership } from '../../../plugin-host/tunnels/sockets.ts';
import type { HostFeature } from '../../feature.ts';
import { pluginIdOfSecretKey, reportClosureUnknown } from '../../plugin-ports.ts';
import type { PluginProcessRights } from '../compose-process-rights.ts';
import type { PluginHostServices } from '../feature.ts';

export interface TunnelsFeature extends HostFeature {
  readonly tunnels: PluginTunnels;
}

/** What the person's own programs see, with what only the login shell has set. */
async function loginEnvironment({ variables, user, loginShellAsked }: PluginHostServices['person']) {
  // The additions are read only after the login shell has been asked, since they depend on its
  // answer.
  await loginShellAsked();
  // The later spread wins: a variable set in both places keeps the value from variables, and the
  // login shell only fills gaps. PATH is extended afterwards, from the merged result.
  const environment = { ...user.loginShellEnvironmentAdditions(variables), ...variables };
  return { ...environment, PATH: user.pathWithUserToolDirectories(environment['PATH']) } satisfies Environment;
}

/** Tunnels that plugins open by the person's own tools, for themselves and for each other. */
export function composeTunnels(
  host: PluginHostServices,
  { hooks }: PluginProcessRights,
  services: PluginRootServices,
): TunnelsFeature {
  const { manager, plugins, principals, person, processes } = host;
  const { executeProcess: execute, spawnSupervisedProcess: spawn } = processes;
  // A key is the plugin's id, one separating character and the plugin's own name for the secret.
  // For the id git the slice starts at 4, so what follows the separator is looked up as a slot. A
  // key without a slot, or a slot without a scope, falls back to the data scope of the manifest.
  const readSecret: ReadTunnelSecret = (secretKey) => {
    const pluginId = pluginIdOfSecretKey(secretKey);
    const manifest = manager.admittedManifest(pluginId);
    const slot = pluginSecretSlotForKey(manifest, secretKey.slice(pluginId.length + 1));
    const scope = slot?.scope ?? pluginDataScope(manifest);
    return host.secrets.get(secretKey, scope);
  };
  // The catalogue is compiled once, from the composition that the manager has at this moment.
  const tunnels = registerTunnelIpc(host.channels, {
    plugins: manager,
    catalogue: compileTunnelCatalogue(manager.composition),
    consent: manager.consent,
    codec: (packageId) => plugins.hostSourceCodec(packageId, 'tunnel-provider'),
    readSecret,
    launcher: new TunnelProviderLauncher({
      bindings: createNativeUsageToolBindings({ execute, path: person.user.pathWithUserToolDirectories() }),
      execute,
      spawn,
      readSecret,
      // Only the login kind waits for the login shell; other kinds start with the minimal
      // environment at once.
      environment: (kind) => (kind === 'login' ? loginEnvironment(person) : minimalTunnelEnvironment(person.variables)),
      owns: osListenerOwnership(execute),
      privateFiles: hooks.privateFiles,
    }),
    // Checked against the principal that makes the call, so the capability must belong to the
    // caller in that page.
    authorize: (page, principal) => principals.assertCapability(page, principal, 'network-tunnel'),
    resolvePlugin: (page, principal) => plugins.resolveIssuedPrincipal(page, principal),
    onDispatchedEffect: (packageId) => plugins.onDispatchedEffect(packageId),
    windowFor: host.confirmations.windowFor,
    show: host.confirmations.show,
    reportClosureUnknown: (...closure) => reportClosureUnknown(host, ...closure),
    startService: (...start) => services.startTunnel(...start),
  });
  // Revocation uses the containerSessions step because revokePluginResources runs it before
  // pluginSecrets and principal, so a tunnel is told to end while its secrets and principal still
  // exist.
  return {
    tunnels,
    // Before the private files and principals that a tunnel works with are gone.
    releaseWindow: (page) => tunnels.releaseWindow(page),
    revoke: { containerSessions: ({ page, pluginId }) => tunnels.revokePlugin(page, pluginId) },
    shutdown: { serviceProcesses: () => tunnels.dispose() },
  };
}
