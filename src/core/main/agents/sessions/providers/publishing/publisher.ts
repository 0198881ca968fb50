/** The one way by which what a tool did becomes an event: numbered, without secrets, and in the common vocabulary. */
import { inspectAiTaskGraph } from '#contracts/shared/ai-tasks/graph.ts';
import { AI_GATEWAY_SESSION_LIMITS } from '#contracts/shared/ai-tasks/limits.ts';
import {
  normalizeAgentSessionEvent,
  sourceId,
  type AgentSessionEvent,
  type AgentSessionEventType,
  type AgentSessionPayload,
} from '#contracts/shared/ai-tasks/session-events.ts';
import { isAgentTaskId, isAgentToken } from '#contracts/shared/ai-tasks/values.ts';
import { isWholeNumber } from '#contracts/shared/records/members.ts';
import { redactedValue } from './secrets.ts';

export interface TransportIdentity {
  readonly taskId: string;
  readonly attemptId: string;
  readonly generation: number;
}

/** Whether the event was emitted. */
export type PublishEvent = <Type extends AgentSessionEventType>(
  type: Type,
  payload: AgentSessionPayload<Type>,
) => boolean;

export interface PublisherOptions {
  readonly cwd: string;
  readonly emit: (event: AgentSessionEvent) => void;
  /** An event could not be published, for this reason. */
  readonly degraded: (reason: string) => void;
}

/**
 * Copies just the three identity fields, since `createSessionPublishing` hands its whole options
 * object in as the identity. A generation below 1, an empty `cwd` or one above 4096 characters
 * throws here, before a publisher exists.
 */
function transportIdentity({ taskId, attemptId, generation }: TransportIdentity, cwd: string): TransportIdentity {
  const isValid =
    isAgentTaskId(taskId) &&
    isAgentToken(attemptId) &&
    isWholeNumber(generation, 1) &&
    cwd !== '' &&
    cwd.length <= 4096;
  if (!isValid) throw new Error('agent_session_identity_invalid');
  return { taskId, attemptId, generation };
}

export function createSessionPublisher(
  providerId: string,
  identity: TransportIdentity,
  { cwd, emit, degraded }: PublisherOptions,
): PublishEvent {
  const { taskId, attemptId, generation } = transportIdentity(identity, cwd);
  const source = sourceId(providerId, { taskId, attemptId, generation });
  // Number of the last event counted. The first event gets 1, and a refused one leaves its number
  // to the next, so refusals make no gaps.
  let seq = 0;
  return (type, payload) => {
    const refuse = (reason: string): false => {
      degraded(reason);
      return false;
    };
    if (seq >= Number.MAX_SAFE_INTEGER) return refuse('session_sequence_exhausted');
    // The payload is measured before `redactedValue` walks it, because that walk recurses with no
    // bound of its own.
    const inspection = inspectAiTaskGraph(payload, AI_GATEWAY_SESSION_LIMITS.eventBytes);
    if (!inspection.ok) return refuse(`session_event_${inspection.reason}`);
    // Redaction builds new objects, so setting `redacted` below marks the copy and leaves the
    // caller's payload alone.
    const scrubbed = redactedValue(payload) as Record<string, unknown>;
    // What the person can't see they must not allow lightly.
    if (
      type === 'permission-request' &&
      scrubbed['argumentsText'] !== (payload as { argumentsText: string }).argumentsText
    )
      scrubbed['redacted'] = true;
    const event = normalizeAgentSessionEvent({
      schemaVersion: 1,
      taskId,
      attemptId,
      generation,
      eventId: `${source}:${seq + 1}`,
      seq: seq + 1,
      providerId,
      type,
      payload: scrubbed,
    });
    // Normalizing reports a bad event by its return value. Leaving here keeps `seq` as it was.
    if ('degraded' in event) return refuse(event.reason);
    // Counted before `emit`, so an `emit` that throws or publishes again can't lead to the same
    // number being used twice.
    seq += 1;
    emit(event);
    return true;
  };
}
