import { automationChannels } from './automation.ts';
import type { Channel } from './channel.ts';
import { channelFamilies } from './table.ts';

/** One row of the channel table. */
export interface ChannelRow {
  /** The channel's member on the page's host API object. */
  readonly member: string;
  readonly channel: Channel;
}

function rowsOf(family: Readonly<Record<string, Channel>>): readonly ChannelRow[] {
  return Object.entries(family).map(([member, channel]) => ({ member, channel }));
}

/** The whole table; in automated end-to-end runs it has more rows. */
export function channelRows(automation: boolean): readonly ChannelRow[] {
  return [...Object.values(channelFamilies).flatMap(rowsOf), ...(automation ? rowsOf(automationChannels) : [])];
}

/** The names of the calls that control their window, whatever project it shows. */
export const WINDOW_CONTROL_IPC_CHANNELS: ReadonlySet<string> = new Set(
  channelRows(true).flatMap(({ channel }) =>
    channel.sort !== 'event' && channel.binding === 'window' ? [channel.name] : [],
  ),
);
