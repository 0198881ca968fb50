/*
 * Opens the journal of host-service effects on the user data directory and registers the channels
 * through which leftover outcomes are dealt with. Opening is a function of its own, so that the
 * journal can be had without the channels.
 */
import { registerHostServiceRecoveryIpc } from '../ipc/plugins/services/host-service-recovery.ts';
import { PluginHostServiceEffectJournal } from '../plugin-host/services/calls/effect-journal.ts';
import { createPluginHostServiceEffectJournalStore } from '../plugin-host/services/calls/effect-store.ts';
import type { HostFeature, HostServices } from './feature.ts';

/**
 * Each call makes a new journal object over the same directory. It asks for three members of the
 * host and no more.
 */
export function openHostServiceEffects(
  host: Pick<HostServices, 'userDataDirectory' | 'instances' | 'reportFailure'>,
): PluginHostServiceEffectJournal {
  return new PluginHostServiceEffectJournal({
    store: createPluginHostServiceEffectJournalStore(host.userDataDirectory),
    instances: host.instances,
    // Trouble with the store is reported under the plugins' owner id, with the original error
    // attached.
    onFailure: (error) =>
      host.reportFailure({
        ownerId: 'main:plugins',
        operationId: 'plugin.host-service.effects',
        code: 'host_service_effects_unavailable',
        message: 'The journal of host-service effects could not be read or written',
        error,
      }),
  });
}

/** It opens the journal by itself: an outcome may be left over from a plugin that is gone, with no plugin host. */
export function composeHostServiceRecovery(host: HostServices): HostFeature {
  registerHostServiceRecoveryIpc(host.channels, {
    journal: openHostServiceEffects(host),
    // Looked up at each call, so the answer follows the plugins as they are then.
    pluginForInstallation: (installationId) => host.plugins.pluginForInstallation(installationId),
  });
  return {};
}
