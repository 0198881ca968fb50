import type { PluginManager } from '../../../plugin-host/manager/plugin-manager.ts';
import type { PluginUpdateParticipants } from '../../../plugin-host/packages/installation/graph/contract.ts';

/**
 * Lets a feature's schedules or storage take part in updates. Call it while composing `withManager`, after the
 * installation. Answers whom to tell of a plugin's effects.
 */
export function attachPluginUpdateIpc(
  manager: PluginManager,
  participants: PluginUpdateParticipants,
): (pluginId: string) => void {
  const { storage, schedules } = participants;
  const { onQuiesce } = manager;
  if (storage) {
    manager.onQuiesce = (notice) => {
      storage.quiesce(notice);
      return onQuiesce?.(notice);
    };
  }
  const reportEffect = manager.attachUpdateParticipants(participants);
  schedules?.start();
  return reportEffect;
}
