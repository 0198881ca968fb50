import { pluginFreeSecretScope, pluginSettingScope } from '#contracts/plugin-api/packages/contributions/settings.ts';
import { pluginWritePaths } from '#contracts/plugin-api/packages/paths.ts';
import { isPluginSecretKey, pluginSecretSlotForKey } from '#contracts/plugin-api/secrets/slots.ts';
import type { PluginManager } from '../../plugin-host/manager/plugin-manager.ts';
import { retainPluginFilePermission } from '../../plugin-host/permissions/projections.ts';
import type { IpcPluginPrincipals } from '../../plugin-host/principals/principals.ts';
import { secretRefusal } from '../../settings/secrets/secret-errors.ts';
import type { PluginStorageRights } from '../../settings/settings-channels.ts';
import type { HostServices } from '../feature.ts';
import type { PluginCollaborators } from '../plugin-collaborators.ts';

/** A plugin reaches only its own settings and secrets, and those only in the layer that its manifest names. */
function storageRights(manager: PluginManager, principals: IpcPluginPrincipals): PluginStorageRights {
  const denied = (): Error => secretRefusal('ipcErrors.pluginPrincipalDenied');
  return {
    assertSetting(page, principal, pluginId, key, scope) {
      if (principals.resolvePluginPrincipal(page, principal) !== pluginId) throw denied();
      if (pluginSettingScope(manager.admittedManifest(pluginId), key) !== scope) throw denied();
    },
    secretKey(page, principal, key, scope) {
      const pluginId = principals.assertCapability(page, principal, 'secrets');
      const manifest = manager.admittedManifest(pluginId);
      const physical = `${pluginId}:${key}`;
      if (!isPluginSecretKey(key) || pluginFreeSecretScope(manifest, scope) !== scope) throw denied();
      if (manager.ports.isHostOwnedSecret(physical)) throw denied();
      if (pluginSecretSlotForKey(manifest, key)) {
        throw new Error('secret_slot_requires_ref: that key names a declared secret slot; use a SecretRef');
      }
      return physical;
    },
  };
}

/** What the rest of the host asks about plugins, as far as the manager and the principals answer it. */
export function managerCollaborators(
  { access }: Pick<HostServices, 'access'>,
  manager: PluginManager,
  principals: IpcPluginPrincipals,
): Partial<PluginCollaborators> {
  return {
    ...storageRights(manager, principals),
    resolvePluginPrincipal: principals.resolvePluginPrincipal,
    resolveIssuedPrincipal: principals.resolveIssuedPrincipal,
    authorizeCapability: principals.assertCapability,
    authorizeTerminalLaunch: (page, principal) => principals.assertCapability(page, principal, 'exec'),
    authorizeTerminalLocation: (page, principal) => principals.assertCapability(page, principal, 'terminal-location'),
    installationIdOf: (id) => manager.knownInstallationIdentity(id),
    isBuiltin: (id) => manager.isBuiltin(id),
    manifestFor: (id) => manager.admittedManifest(id),
    enabledManifests: () =>
      manager.executablePluginIds().map((pluginId) => ({ pluginId, manifest: manager.readManifest(pluginId) })),
    declaredPathsOf(id) {
      const manifest = manager.admittedManifest(id);
      return manifest && { readPaths: manifest.readPaths ?? [], writePaths: pluginWritePaths(manifest) };
    },
    homeLocation: (id, declared) => manager.homeLocation(id, declared),
    pathDeclarations: () => manager.declaredPaths(),
    retainFilePermission: (_page, id, target, close) => retainPluginFilePermission(manager, access, id, target, close),
    terminalLocations: () => manager.terminalLocationProviders(),
    agentTaskOperations: (id) => manager.agentTaskConsent(id).operations,
    isGatewayConsumer: (id) => manager.composition.gateway?.source.consumerPluginId === id,
    prepareSidecarLaunch: (id, sidecarId) => manager.prepareSidecarLaunch(id, sidecarId),
    sidecarSupervision: (lease) => manager.sidecarSupervision(lease),
    resolveNativeProfile: (id, operationId, platform) => manager.resolveNativeProfile(id, operationId, platform),
  };
}
