import { sendEvent } from '#contracts/shared/channels/host.ts';
import {
  pluginSecretChannels,
  pluginStorageChannels,
  pluginStorageSessionChannels as sessionChannels,
} from '#contracts/shared/channels/plugin-storage.ts';
import type { RequestChannel } from '#contracts/shared/channels/channel.ts';
import type { PluginDataPlane } from '../../plugin-host/runtime/broker/data-plane.ts';
import { PluginSecretDraftSessions } from '../../plugin-host/secrets/session-drafts.ts';
import type { HostFeature } from '../feature.ts';
import type { PluginHostServices } from './feature.ts';

export function composeStorage(host: PluginHostServices, dataPlane: PluginDataPlane): HostFeature {
  const sessions = new PluginSecretDraftSessions();
  dataPlane.join((session) => {
    const { page, pluginId, generation } = session;
    const opened = sessions.open(session, (handle, state) =>
      sendEvent(page, sessionChannels.onPluginSecretDraftState, { pluginId, generation, handle, state }),
    );
    return { dispose: () => opened.close() };
  });
  host.channels.handle(sessionChannels.pluginSecretDraftIngress, ({ page }, principal, generation, update) => {
    const pluginId = host.principals.resolveIssuedPrincipal(page, principal);
    sessions.of({ ownerId: host.windowOwnerId(page), pluginId, generation }).accept(update);
  });
  for (const channel of Object.values<RequestChannel>({ ...pluginStorageChannels, ...pluginSecretChannels })) {
    host.channels.handle(channel, () => {
      throw new Error('storage_unavailable');
    });
  }
  return {};
}
