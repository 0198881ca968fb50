/*
 * Lets a window list the host-service effects whose outcome is unknown and record the person's
 * decision on one of them. The journal is the sole state: the id in the list is computed from the
 * record, and resolving computes it again over the records still open.
 */
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { hostServiceRecoveryChannels } from '#contracts/shared/channels/plugins/host-services.ts';
import type { PluginHostServiceEffectJournal } from '../../../plugin-host/services/calls/effect-journal.ts';
import { hostServiceRecoveryId } from '../../../plugin-host/services/calls/effect-record.ts';

/** The person settles the effects of host services of which nobody knows whether they happened. */
export function registerHostServiceRecoveryIpc(
  ipc: Pick<ChannelRegistrar, 'handle'>,
  deps: {
    readonly journal: Pick<PluginHostServiceEffectJournal, 'unresolved' | 'resolveUnknown'>;
    readonly pluginForInstallation: (installationId: string) => string | null;
  },
): void {
  const { hostServiceEffectsList, hostServiceEffectsResolve } = hostServiceRecoveryChannels;
  ipc.handle(hostServiceEffectsList, () =>
    deps.journal.unresolved().map((record) => {
      const { installationId, localId, operationId, effect, updatedAt: since } = record;
      // The plugin of an installation may no longer be known. The row is still listed then, just
      // without a pluginId, so the effect can be settled all the same.
      const pluginId = deps.pluginForInstallation(installationId);
      return {
        id: hostServiceRecoveryId(record),
        ...(pluginId !== null && { pluginId }),
        localId,
        operationId,
        effect,
        since,
      };
    }),
  );
  ipc.handle(hostServiceEffectsResolve, (_call, id, decision) => {
    try {
      // A record that was settled since the list was shown is not found here, and the answer is
      // 'unavailable'.
      const record = deps.journal.unresolved().find((unresolved) => hostServiceRecoveryId(unresolved) === id);
      return record && deps.journal.resolveUnknown(record, decision) ? 'resolved' : 'unavailable';
    } catch (error) {
      // A failure of the journal is logged on this side, and the window gets the same
      // 'unavailable' as for a record that is gone.
      console.error('[plugins] the outcome of a host-service effect was not recorded:', error);
      return 'unavailable';
    }
  });
}
