/*
 * Answers every request channel for plugin processes with an error, so a caller gets a clear
 * refusal instead of an unhandled channel.
 */
import type { RequestChannel } from '#contracts/shared/channels/channel.ts';
import {
  pluginNativeChannels,
  pluginServiceProcessChannels,
  textStreamProducerChannels,
} from '#contracts/shared/channels/plugin-processes.ts';
import type { HostFeature } from '../feature.ts';
import type { PluginHostServices } from './feature.ts';

export function composePluginProcesses({ channels }: PluginHostServices): HostFeature {
  const all = { ...pluginServiceProcessChannels, ...pluginNativeChannels, ...textStreamProducerChannels };
  for (const channel of Object.values(all)) {
    // Other sorts of channel expect no answer from a handler here, so they are left alone.
    if (channel.sort !== 'request') continue;
    channels.handle(channel as RequestChannel, () => {
      throw new Error('No plugin may start a process here');
    });
  }
  return {};
}
