/** What happened to a task, as its ledger tells it. The events of a session are in its transcript. */
import { isRecord } from '../../records/members.ts';
import {
  nullable,
  oneOf,
  optional,
  shape,
  text,
  wholeNumber,
  type AnyTest,
  type Tested,
} from '../../records/shapes.ts';
import { inspectAiTaskGraph } from '../graph.ts';
import { AGENT_SESSION_EVENT_BYTES } from '../limits.ts';
import { isAgentTaskId, isAgentToken, isAgentWord, isAiTimestamp, isNullableToken, isShortText } from '../values.ts';
import { isLedgerTaskState } from './tasks.ts';

/**
 * Optional, because the event itself names its task; a copy in the payload must match that one.
 */
const taskId = optional(isAgentTaskId);
const change = shape({ taskId, reasonCode: optional(isNullableToken) });

/** Each type with the check of its payload. */
const PAYLOADS = {
  'task.created': shape({ id: isAgentTaskId, kind: optional(isAgentWord) }),
  'task.deleted': shape({ id: isAgentTaskId }),
  'task.state.changed': shape({ taskId, from: nullable(isLedgerTaskState), to: isLedgerTaskState }),
  'task.title.updated': shape({ taskId, title: nullable(isShortText), source: nullable(isAgentWord) }),
  'task.metric.recorded': shape({ taskId, measurementId: isAgentToken }),
  'attempt.started': change,
  'attempt.ended': change,
  /** What the agent's tool reported of itself. */
  'runtime.event': isRecord,
} satisfies Readonly<Record<string, AnyTest>>;
export type AgentTaskEventType = keyof typeof PAYLOADS;
/**
 * Taken from the keys of PAYLOADS, so a type added there passes the form's check without a second
 * list.
 */
export const AGENT_TASK_EVENT_TYPES = Object.freeze(Object.keys(PAYLOADS) as AgentTaskEventType[]);

/**
 * Their payload holds the task under "id" instead of "taskId", so they are compared by that
 * member.
 */
const NAMES_TASK_ITSELF: readonly string[] = ['task.created', 'task.deleted'];
/**
 * The form lets attemptId be null for every type, so these two are held to an attempt separately.
 */
const NEEDS_ATTEMPT: readonly string[] = ['runtime.event', 'task.title.updated'];

const hasEventForm = shape({
  schemaVersion: oneOf(1),
  /** Unique in the whole ledger. */
  eventId: text(1, 512),
  taskId: isAgentTaskId,
  attemptId: isNullableToken,
  generation: wholeNumber(1),
  type: oneOf(...AGENT_TASK_EVENT_TYPES),
  observedAt: isAiTimestamp,
  correlationId: isNullableToken,
  payload: isRecord,
});
export type AgentTaskEvent = Tested<typeof hasEventForm>;

/**
 * Bounds the value's graph before the form is checked, then picks the payload's check by type. The
 * comparisons between payload and event come last, since they read members that the earlier steps
 * have proved.
 */
export function validateAgentTaskEvent(value: unknown): value is AgentTaskEvent {
  if (!inspectAiTaskGraph(value, AGENT_SESSION_EVENT_BYTES).ok || !hasEventForm(value)) return false;
  const { type } = value;
  const isPayload: AnyTest = PAYLOADS[type];
  const { payload } = value;
  if (!isPayload(payload)) return false;
  if (NAMES_TASK_ITSELF.includes(type)) return payload['id'] === value.taskId;
  if (NEEDS_ATTEMPT.includes(type) && value.attemptId === null) return false;
  // An absent taskId passes. A "runtime.event" payload may be any record, so this comparison is
  // what refuses one that names another task.
  return payload['taskId'] === undefined || payload['taskId'] === value.taskId;
}
