import type { Channel } from './channel.ts';
import { channelFamilies } from './table.ts';

export type Families = Readonly<Record<string, Readonly<Record<string, Channel>>>>;

/** One row of the channel table. */
export interface ChannelRow {
  /** The channel's member on the page's host API object. */
  readonly member: string;
  readonly channel: Channel;
}

export function channelRows(families: Families): readonly ChannelRow[] {
  return Object.values(families).flatMap((family) =>
    Object.entries(family).map(([member, channel]) => ({ member, channel })),
  );
}

/** The whole table, row by row. */
export const CHANNEL_ROWS = channelRows(channelFamilies);

/** The names of the calls that control their window, whatever project it shows. */
export const WINDOW_CONTROL_IPC_CHANNELS: ReadonlySet<string> = new Set(
  CHANNEL_ROWS.flatMap(({ channel }) =>
    channel.sort !== 'event' && channel.binding === 'window' ? [channel.name] : [],
  ),
);
