/*
 * Answers the questions that the rest of the host asks about plugins, mostly by passing them on to
 * the plugin manager and the principals. Where a question comes from a page, the principal is
 * first turned into a plugin id or refused, and only then are keys, scopes or manifests looked at.
 * Two helpers are spread into the one result: the first guards settings and secrets, the second
 * ties declared sidecars to the 'service' permission. The answers are worked out at each call and
 * not stored here, so a changed manifest or permission counts from the next question on.
 */
import { pluginFreeSecretScope, pluginSettingScope } from '#contracts/plugin-api/packages/contributions/settings.ts';
import { pluginWritePaths } from '#contracts/plugin-api/packages/paths.ts';
import { isPluginSecretKey, pluginSecretSlotForKey } from '#contracts/plugin-api/secrets/slots.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import {
  admitNativeDebugAdapterCatalogue,
  admitNativeLanguageServerCatalogue,
} from '../../language-services/plugins/native-catalogues.ts';
import type { PluginManager } from '../../plugin-host/manager/plugin-manager.ts';
import { WHOLE_SCOPE_KEY } from '../../plugin-host/permissions/consent/scopes.ts';
import { retainPluginFilePermission } from '../../plugin-host/permissions/projections.ts';
import type { IpcPluginPrincipals } from '../../plugin-host/principals/principals.ts';
import { secretRefusal } from '../../settings/secrets/secret-errors.ts';
import type { PluginStorageRights } from '../../settings/settings-channels.ts';
import type { HostServices } from '../feature.ts';
import type { PluginCollaborators } from '../plugin-collaborators.ts';

/** A plugin reaches only its own settings and secrets, and those only in the layer that its manifest names. */
function storageRights(manager: PluginManager, principals: IpcPluginPrincipals): PluginStorageRights {
  // A function and not a shared value, so that each refusal is a new error with its own stack. A
  // wrong owner and a wrong scope give the same message, so the caller can't tell them apart.
  const denied = (): Error => secretRefusal('ipcErrors.pluginPrincipalDenied');
  return {
    assertSetting(page, principal, pluginId, key, scope) {
      // Identity comes first: the id that the page claims must be the one its principal resolves
      // to, before that plugin's manifest is read.
      if (principals.resolvePluginPrincipal(page, principal) !== pluginId) throw denied();
      // The scope must match exactly. A key that the manifest places in 'project' is refused when
      // it is asked for in 'machine'.
      if (pluginSettingScope(manager.admittedManifest(pluginId), key) !== scope) throw denied();
    },
    secretKey(page, principal, key, scope) {
      // The plugin id is taken from the principal and not from the caller, so a page can't choose
      // whose prefix its key gets.
      const pluginId = principals.assertCapability(page, principal, 'secrets');
      const manifest = manager.admittedManifest(pluginId);
      // Plugin 'notes' with key 'token' gives 'notes:token'. This full form is what the host's own
      // secrets are compared with below, and what is returned.
      const physical = `${pluginId}:${key}`;
      // The wanted scope is passed in and has to come back unchanged; any other answer is a
      // refusal.
      if (!isPluginSecretKey(key) || pluginFreeSecretScope(manifest, scope) !== scope) throw denied();
      if (manager.ports.isHostOwnedSecret(physical)) throw denied();
      // Declared slots get their own message, because the key is valid and only the way of
      // reaching it is wrong.
      if (pluginSecretSlotForKey(manifest, key)) {
        throw new Error('secret_slot_requires_ref: that key names a declared secret slot; use a SecretRef');
      }
      return physical;
    },
  };
}

/**
 * A sidecar that the host starts by a declaration, as a language server or debug adapter, is the same program as one
 * that the plugin starts itself, and needs the same permission.
 */
function declaredSidecars(
  manager: PluginManager,
): Pick<PluginCollaborators, 'prepareSidecarLaunch' | 'sidecarSupervision'> {
  // Throws instead of answering false, so a caller that goes on has the permission at that moment.
  function assertAllowed(pluginId: string): void {
    if (!manager.allows(pluginId, 'service')) throw new Error(t('lspErrors.pluginNotAllowed', { plugin: pluginId }));
  }
  return {
    async prepareSidecarLaunch(pluginId, sidecarId) {
      // Inside the async function a refusal arrives as a rejected promise, before the manager has
      // prepared anything.
      assertAllowed(pluginId);
      return await manager.prepareSidecarLaunch(pluginId, sidecarId);
    },
    sidecarSupervision(lease) {
      const supervision = manager.sidecarSupervision(lease);
      // Keeps the manager's supervision and replaces only what must also look at the permission.
      // The inner `recheck` is still called on the original object.
      return {
        ...supervision,
        // A permission can be withdrawn after the launch, so it is asked for again here and not
        // only at the start.
        recheck() {
          assertAllowed(lease.pluginId);
          return supervision.recheck();
        },
        // Registers the process as derived from the plugin's 'service' permission, under the
        // installation and not the bare plugin id. `close` is handed over with it.
        whileAllowed: (close) =>
          manager.consent.registerDerived({
            installationId: manager.consent.installationFor(lease.pluginId),
            capability: 'service',
            scopeKey: WHOLE_SCOPE_KEY,
            resourceClass: 'process',
            close,
          }),
      };
    },
  };
}

/** What the rest of the host asks about plugins, as far as the manager and the principals answer it. */
export function managerCollaborators(
  { access }: Pick<HostServices, 'access'>,
  manager: PluginManager,
  principals: IpcPluginPrincipals,
): Partial<PluginCollaborators> {
  // The principals' methods are passed on unbound below, so they must work without their own
  // `this`.
  return {
    ...storageRights(manager, principals),
    resolvePluginPrincipal: principals.resolvePluginPrincipal,
    resolveIssuedPrincipal: principals.resolveIssuedPrincipal,
    authorizeCapability: principals.assertCapability,
    // The capability is fixed here, so a caller can't have a terminal launch judged by another
    // one.
    authorizeTerminalLaunch: (page, principal) => principals.assertCapability(page, principal, 'exec'),
    authorizeTerminalLocation: (page, principal) => principals.assertCapability(page, principal, 'terminal-location'),
    installationIdOf: (id) => manager.knownInstallationIdentity(id),
    pluginForInstallation: (installationId) => manager.consent.pluginForInstallation(installationId),
    isBuiltin: (id) => manager.isBuiltin(id),
    manifestFor: (id) => manager.admittedManifest(id),
    enabledManifests: () =>
      manager.executablePluginIds().map((pluginId) => ({ pluginId, manifest: manager.readManifest(pluginId) })),
    // Without an admitted manifest the answer is that empty value itself, which differs from a
    // plugin that declares no paths: there both lists are present.
    declaredPathsOf(id) {
      const manifest = manager.admittedManifest(id);
      return manifest && { readPaths: manifest.readPaths ?? [], writePaths: pluginWritePaths(manifest) };
    },
    homeLocation: (id, declared) => manager.homeLocation(id, declared),
    pathDeclarations: () => manager.declaredPaths(),
    retainFilePermission: (_page, id, target, close) => retainPluginFilePermission(manager, access, id, target, close),
    terminalLocations: () => manager.terminalLocationProviders(),
    agentTaskOperations: (id) => manager.agentTaskConsent(id).operations,
    // Without a gateway the left side is undefined, which equals no plugin id, so the answer is
    // false.
    isGatewayConsumer: (id) => manager.composition.gateway?.source.consumerPluginId === id,
    ...declaredSidecars(manager),
    // A missing catalogue counts as an empty list, and admission runs again at each call.
    nativeLanguageServerCatalogue: () =>
      admitNativeLanguageServerCatalogue(manager.composition.nativeLanguageServerCatalogue ?? []),
    nativeDebugAdapterCatalogue: () =>
      admitNativeDebugAdapterCatalogue(manager.composition.nativeDebugAdapterCatalogue ?? []),
    resolveNativeProfile: (id, operationId, platform) => manager.resolveNativeProfile(id, operationId, platform),
  };
}
