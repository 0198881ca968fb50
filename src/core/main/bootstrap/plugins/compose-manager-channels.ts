import type { RequestChannel } from '#contracts/shared/channels/channel.ts';
import { pluginManagerChannels } from '#contracts/shared/channels/plugins.ts';
import type { HostFeature } from '../feature.ts';
import type { PluginHostServices } from './feature.ts';

export function composeManagerChannels(host: PluginHostServices): HostFeature {
  for (const channel of Object.values(pluginManagerChannels)) {
    if (channel.sort !== 'request') continue;
    host.channels.handle(channel as RequestChannel, () => {
      throw new Error('plugin_packages_unavailable');
    });
  }
  return {};
}
