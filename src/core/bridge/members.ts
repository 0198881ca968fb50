import { createBoundaryCompatibilityRejection, parseIpcBoundaryFailure } from '#contracts/shared/boundary/index.ts';
import type { CallChannel, Channel } from '#contracts/shared/channels/channel.ts';
import type { BridgeSide, Clone } from '#contracts/shared/shell/index.ts';
import type { Subscribe } from './subscriber.ts';

/** All declared arguments, also those that the caller left out, and no others. */
function declaredArguments({ checks }: CallChannel, args: readonly Clone[]): Clone[] {
  return checks.map((_check, index) => args[index]);
}

/** Asks the host. An expected failure rejects with a plain record, since errors lose their fields on the way. */
async function invoke(side: BridgeSide, channel: CallChannel, args: readonly Clone[]): Promise<Clone> {
  const values = declaredArguments(channel, args);
  const answer = await (channel.bulk ? side.invokeBulk(channel.name, ...values) : side.invoke(channel.name, ...values));
  const failure = parseIpcBoundaryFailure(answer);
  if (failure !== null) throw createBoundaryCompatibilityRejection(failure);
  return answer;
}

/** The function that stands for a channel on the host API object. */
export function createMember(side: BridgeSide, subscribe: Subscribe, channel: Channel): unknown {
  switch (channel.sort) {
    case 'request':
      return (...args: Clone[]) => invoke(side, channel, args);
    case 'one-way':
      return (...args: Clone[]) => side.send(channel.name, ...declaredArguments(channel, args));
    case 'event':
      return (callback: (payload: Clone) => void) => subscribe(channel.name, callback);
  }
}
