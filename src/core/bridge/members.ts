import { createBoundaryCompatibilityRejection, parseIpcBoundaryFailure } from '#contracts/shared/boundary/index.ts';
import {
  type CallChannel,
  type Channel,
  type ChannelFamily,
  type EventChannel,
  FOR_PRINCIPAL,
  isChannel,
} from '#contracts/shared/channels/channel.ts';
import type { BridgeSide, Clone, Remove } from '#contracts/shared/shell/index.ts';
import type { Subscribe } from './subscriber.ts';

/** Unless the row says otherwise: all declared arguments, also those that the caller left out, and no others. */
function sentArguments({ checks, sends }: CallChannel, args: readonly Clone[]): readonly Clone[] {
  if (sends === 'as-given') return args;
  const declared = checks.map((_check, index) => args[index]);
  const last = declared.at(-1);
  const leftOut = (sends === 'last-if-present' && last === undefined) || (sends === 'last-if-true' && last !== true);
  return leftOut ? declared.slice(0, -1) : declared;
}

/** Asks the host. An expected failure rejects with a plain record, since errors lose their fields on the way. */
async function invoke(side: BridgeSide, channel: CallChannel, args: readonly Clone[]): Promise<Clone> {
  const values = sentArguments(channel, args);
  const answer = await (channel.bulk ? side.invokeBulk(channel.name, ...values) : side.invoke(channel.name, ...values));
  const failure = parseIpcBoundaryFailure(answer);
  if (failure !== null) throw createBoundaryCompatibilityRejection(failure);
  channel.checkAnswer?.(answer);
  return answer;
}

function listen(subscribe: Subscribe, { name, filter }: EventChannel, callback: (payload: unknown) => void): Remove {
  if (filter === undefined) return subscribe(name, callback);
  return subscribe(name, (payload) => {
    const passed = filter(payload);
    if (passed !== null) callback(passed);
  });
}

/** The function that stands for a channel on the host API object. `bound` goes before a call's own arguments. */
export function createMember(
  side: BridgeSide,
  subscribe: Subscribe,
  channel: Channel,
  bound: readonly Clone[] = [],
): unknown {
  switch (channel.sort) {
    case 'request':
      return (...args: Clone[]) => invoke(side, channel, [...bound, ...args]);
    case 'one-way':
      return (...args: Clone[]) => side.send(channel.name, ...sentArguments(channel, [...bound, ...args]));
    case 'event':
      return (callback: (payload: unknown) => void) => listen(subscribe, channel, callback);
  }
}

/** The members that a family gives to the host API object. */
export function createMembers(
  side: BridgeSide,
  subscribe: Subscribe,
  family: ChannelFamily,
  bound: readonly Clone[] = [],
): Record<string, unknown> {
  const memberOf = (name: string, entry: Channel | ChannelFamily): unknown => {
    if (isChannel(entry)) return createMember(side, subscribe, entry, bound);
    if (name === FOR_PRINCIPAL) return (principal: Clone) => createMembers(side, subscribe, entry, [principal]);
    return createMembers(side, subscribe, entry, bound);
  };
  return Object.fromEntries(Object.entries(family).map(([name, entry]) => [name, memberOf(name, entry)]));
}
