/*
 * Rejects each request on the debug channels, so that a page gets a plain error and not a missing
 * handler; channels of other sorts are left alone.
 */
import { debugChannels } from '#contracts/shared/channels/debug.ts';
import type { RequestChannel } from '#contracts/shared/channels/channel.ts';
import type { HostFeature, HostServices } from './feature.ts';

/** No adapter can be started, so every call is refused. */
export function composeDebug({ channels }: HostServices): HostFeature {
  for (const channel of Object.values(debugChannels)) {
    if (channel.sort !== 'request') continue;
    channels.handle(channel as RequestChannel, () => Promise.reject(new Error('Debugging is unavailable')));
  }
  return {};
}
