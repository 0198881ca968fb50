import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { PluginLaneIdentity } from '#contracts/plugin-api/workers/lanes/result-job.ts';
import type { PluginWireMessage } from './ports.ts';

/** A copy of the message that names its session. */
export function stampPluginLaneEnvelope<Message extends object>(
  message: Message,
  { sessionId, generation }: PluginLaneIdentity,
): Message & PluginLaneIdentity {
  if ('sessionId' in message || 'generation' in message) throw new Error('Worker wire already carries lane identity');
  return { ...message, sessionId, generation };
}

/** A copy of the message without its session, or null when it has no type or belongs to another session. */
export function unwrapPluginLaneEnvelope(value: unknown, identity: PluginLaneIdentity): PluginWireMessage | null {
  if (!isRecord(value)) return null;
  const { sessionId, generation, ...message } = value;
  const isOurs = sessionId === identity.sessionId && generation === identity.generation;
  return isOurs && typeof message['type'] === 'string' ? (message as PluginWireMessage) : null;
}

/** All of a batch's messages, or null when one is stale. */
export function unwrapPluginLaneBatch(
  envelopes: readonly unknown[],
  identity: PluginLaneIdentity,
): PluginWireMessage[] | null {
  const messages = envelopes.map((envelope) => unwrapPluginLaneEnvelope(envelope, identity));
  return messages.every((message) => message !== null) ? messages : null;
}
