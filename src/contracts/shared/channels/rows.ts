import { automationChannels } from './automation.ts';
import { type Channel, type ChannelFamily, isChannel } from './channel.ts';
import { channelFamilies } from './table.ts';

/** One row of the channel table. */
export interface ChannelRow {
  /** The channel's member on the page's host API object; "group.member" inside a group. */
  readonly member: string;
  readonly channel: Channel;
}

/** The rows of a family, those of its groups among them. */
export function rowsOf(family: ChannelFamily): readonly ChannelRow[] {
  return Object.entries(family).flatMap(([member, entry]) =>
    isChannel(entry)
      ? [{ member, channel: entry }]
      : rowsOf(entry).map((row) => ({ member: `${member}.${row.member}`, channel: row.channel })),
  );
}

/** All families; automated end-to-end runs have one more. */
export function familiesOf(automation: boolean): readonly ChannelFamily[] {
  return [...Object.values(channelFamilies), ...(automation ? [automationChannels] : [])];
}

/** The whole table. */
export function channelRows(automation: boolean): readonly ChannelRow[] {
  return familiesOf(automation).flatMap(rowsOf);
}

/** The names of the calls that control their window, whatever project it shows. */
export const WINDOW_CONTROL_IPC_CHANNELS: ReadonlySet<string> = new Set(
  channelRows(true).flatMap(({ channel }) =>
    channel.sort !== 'event' && channel.binding === 'window' ? [channel.name] : [],
  ),
);
