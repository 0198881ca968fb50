/*
 * Composes the calls by which plugins use host services. The effect journal is opened first,
 * because the consent flights and the revocation of calls both work on it, and it is handed out
 * with the codec ports for other features. Four channels lead into one `PluginHostServiceCalls`,
 * which receives the page and the principal with each request.
 */
import { pluginHostServiceCallChannels } from '#contracts/shared/channels/plugins/host-services.ts';
import { PluginHostServiceCalls } from '../../../ipc/plugins/services/host-service-caller.ts';
import {
  createPluginHostCodecPorts,
  type PluginHostCodecPorts,
} from '../../../ipc/plugins/services/host-service-codec-ports.ts';
import { revokeHostServiceCallFlights } from '../../../plugin-host/services/call-flights.ts';
import { createHostServiceConsentFlights } from '../../../plugin-host/services/calls/consent-flights.ts';
import type { PluginHostServiceEffectJournal } from '../../../plugin-host/services/calls/effect-journal.ts';
import { admittedForeignCredentialFlightScope } from '../../../plugin-host/services/credentials/grants.ts';
import { openHostServiceEffects } from '../../compose-host-service-recovery.ts';
import type { HostFeature } from '../../feature.ts';
import type { PluginHostServices } from '../feature.ts';

/** What the features build on that run host services: they `provide` the members of `HostServiceDispatchers`. */
export interface HostServicesFeature extends HostFeature {
  /** Of all effects outside the application. It also owns the flights of the calls. */
  readonly effects: PluginHostServiceEffectJournal;
  readonly codecs: PluginHostCodecPorts;
}

export function composeHostServices(host: PluginHostServices): HostServicesFeature {
  const { channels, manager, plugins } = host;
  const effects = openHostServiceEffects(host);
  const codecs = createPluginHostCodecPorts(
    {
      plugins: manager,
      hostSourceParser: (pluginId, codecId) => plugins.hostSourceCodec(pluginId, codecId),
      executeProcess: host.processes.executeProcess,
      // The home directory, workspace and path are functions, so a use after startup gets the
      // current value, such as a workspace that was switched meanwhile.
      homeDir: () => host.homeDirectory,
      activeWorkspace: () => host.settings.activeWorkspace,
      path: () => host.person.user.pathWithUserToolDirectories(),
    },
    (grant, pluginId) => plugins.prepareProductHostService(grant, pluginId),
  );
  // The `plugins` object itself serves as the dispatchers, not a copy of its members, so members
  // that other features provide later can still be reached through it.
  const calls = new PluginHostServiceCalls({
    plugins: manager,
    resolvePluginPrincipal: (page, principal) => plugins.resolvePluginPrincipal(page, principal),
    dispatchers: plugins,
    hostServiceCallsHangFromConsent: createHostServiceConsentFlights(manager.consent, effects),
    foreignCredentialScope: (pluginId, grant) => admittedForeignCredentialFlightScope(manager, pluginId, grant),
    windowOwnerId: host.windowOwnerId,
    onDispatchedEffect: (pluginId) => plugins.onDispatchedEffect(pluginId),
  });

  const {
    pluginHostServiceCall,
    pluginHostServiceCallWithPermission,
    pluginHostServiceCallDraft,
    pluginHostServiceGetCall,
  } = pluginHostServiceCallChannels;
  // Who calls and what is called travel as one object, in the same shape for the three kinds of
  // call. Input and options stay apart from it.
  channels.handle(pluginHostServiceCall, ({ page: sender }, principal, localId, operationId, input, options) =>
    calls.call({ sender, principal, localId, operationId }, input, options),
  );
  channels.handle(pluginHostServiceCallWithPermission, ({ page: sender }, principal, localId, operationId, input) =>
    calls.callWithPermission({ sender, principal, localId, operationId }, input),
  );
  channels.handle(
    pluginHostServiceCallDraft,
    ({ page: sender }, principal, localId, operationId, input, credential, options) =>
      calls.callDraft({ sender, principal, localId, operationId }, input, credential, options),
  );
  // A look-up carries no operation id and no input. The local id and the idempotency key name the
  // call.
  channels.handle(pluginHostServiceGetCall, ({ page }, principal, localId, idempotencyKey) =>
    calls.lookUp(page, principal, localId, idempotencyKey),
  );

  // Reads just the plugin id, so it acts on the whole installation and not on one window. That is
  // why `release` and `revoke` can share it.
  const revokePluginHostServiceCalls = ({ pluginId }: { readonly pluginId: string }): void => {
    const installationId = manager.consent.knownInstallation(pluginId);
    // Flights are revoked by installation id. A plugin for which consent knows no installation is
    // skipped.
    if (installationId !== null) revokeHostServiceCallFlights(effects, installationId);
  };
  return {
    effects,
    codecs,
    release: { hostServiceCalls: revokePluginHostServiceCalls },
    revoke: { hostServiceCalls: revokePluginHostServiceCalls },
  };
}
