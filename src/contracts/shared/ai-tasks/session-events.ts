/**
 * `AgentSessionEvent@1`: the one vocabulary into which every agent tool's own protocol is translated before anything
 * is stored, shown or searched.
 */
import { canonicalJson2 } from '../json/canonical.ts';
import { sha256Hex } from '../json/sha256.ts';
import { utf8Length } from '../json/utf8.ts';
import { isBoolean, isRecord } from '../records/members.ts';
import { listOf, nullable, oneOf, optional, shape, text, wholeNumber, type Tested } from '../records/shapes.ts';
import { inspectAiTaskGraph } from './graph.ts';
import { AGENT_SESSION_EVENT_BYTES, AI_TASK_DTO_BUDGETS, AI_TASK_GRAPH_LIMITS } from './limits.ts';
import { validateAgentQuestionRequest } from './questions.ts';
import { isAgentSourceId, isAgentTaskId, isAgentToken } from './values.ts';

export const agentSessionUtf8Bytes = utf8Length;

export const AGENT_TURN_OUTCOMES = Object.freeze(['completed', 'interrupted', 'failed'] as const);
export const AGENT_MESSAGE_ROLES = Object.freeze(['user', 'assistant'] as const);

const isCount = wholeNumber();
/** A tool may name its calls and messages as it likes. */
const isProviderId = text(1, 1024);
/** Bounded by the event as a whole. */
const isText = text(0, AI_TASK_DTO_BUDGETS.contextManifest);
export const isCost = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0;

const PAYLOADS = {
  'turn-start': shape({ turnId: isProviderId }),
  'turn-end': shape({ turnId: isProviderId, outcome: oneOf(...AGENT_TURN_OUTCOMES), awaitingInput: isBoolean }),
  message: shape({ messageId: isProviderId, role: oneOf(...AGENT_MESSAGE_ROLES), text: isText, delta: isBoolean }),
  reasoning: shape({ messageId: isProviderId, text: isText, delta: isBoolean }),
  'tool-call': shape({
    callId: isProviderId,
    name: isProviderId,
    inputText: isText,
    paths: listOf(text(1, 4096), 0, AI_TASK_GRAPH_LIMITS.maxArrayItems),
    startedAt: isCount,
  }),
  'tool-result': shape({
    callId: isProviderId,
    status: text(1, 256),
    text: isText,
    truncated: isBoolean,
    failed: isBoolean,
    /** Null when the call's start was not seen. */
    durationMs: nullable(isCount),
  }),
  usage: shape({
    sourceId: isAgentSourceId,
    turnId: isProviderId,
    inputTokens: nullable(isCount),
    outputTokens: nullable(isCount),
    cacheReadTokens: nullable(isCount),
    cacheWriteTokens: nullable(isCount),
    costUsd: nullable(isCost),
    modelId: optional(text(1, 256)),
  }),
  'session-identity': shape({ sessionId: isProviderId }),
  'question-request': validateAgentQuestionRequest,
  'permission-request': shape({
    requestId: isProviderId,
    toolName: isProviderId,
    argumentsText: isText,
    cwd: text(1, 4096),
    /** Something in the arguments was hidden, so the person can't see all of what they would allow. */
    redacted: optional(oneOf(true)),
  }),
  opaque: shape({ providerType: isProviderId, text: isText, truncated: isBoolean, originalBytes: isCount }),
};

export type AgentSessionEventType = keyof typeof PAYLOADS;
export type AgentSessionPayload<Type extends AgentSessionEventType> = Tested<(typeof PAYLOADS)[Type]>;

const hasEnvelope = shape({
  schemaVersion: oneOf(1),
  taskId: isAgentTaskId,
  attemptId: isAgentToken,
  generation: wholeNumber(1),
  eventId: text(1, 512),
  seq: wholeNumber(1),
  providerId: isAgentToken,
  type: isProviderId,
  payload: isRecord,
});
type Envelope = Tested<typeof hasEnvelope>;

export type AgentSessionEvent = {
  readonly [Type in AgentSessionEventType]: Omit<Envelope, 'type' | 'payload'> & {
    readonly type: Type;
    readonly payload: AgentSessionPayload<Type>;
  };
}[AgentSessionEventType];

export interface AgentSessionEventDegradation {
  readonly degraded: true;
  readonly reason: string;
}

function isKnownType(type: string): type is AgentSessionEventType {
  return Object.hasOwn(PAYLOADS, type);
}

/** The full check of an event that is stored. */
export function isAgentSessionEvent(value: unknown): value is AgentSessionEvent {
  return (
    inspectAiTaskGraph(value, AGENT_SESSION_EVENT_BYTES).ok &&
    hasEnvelope(value) &&
    isKnownType(value.type) &&
    PAYLOADS[value.type](value.payload)
  );
}

function degraded(reason: string): AgentSessionEventDegradation {
  return { degraded: true, reason: `session_event_${reason}` };
}

/**
 * The event as it may be stored. A kind that this vocabulary lacks is kept as text, and what a long tool call is given or answers is cut.
 * The same value comes back when nothing had to change.
 */
export function normalizeAgentSessionEvent(value: unknown): AgentSessionEvent | AgentSessionEventDegradation {
  const inspection = inspectAiTaskGraph(value, AI_TASK_DTO_BUDGETS.contextManifest);
  if (!inspection.ok) return degraded(inspection.reason);
  if (!hasEnvelope(value)) return degraded('envelope');
  let event = value;
  if (!isKnownType(event.type)) event = { ...event, type: 'opaque', payload: opaquePayload(event) };
  else if (!PAYLOADS[event.type](event.payload)) return degraded('payload');
  return isAgentSessionEvent(event) ? event : shortened(event);
}

function opaquePayload({ type, payload }: Envelope): AgentSessionPayload<'opaque'> {
  const json = JSON.stringify(payload);
  return { providerType: type, text: json, truncated: false, originalBytes: utf8Length(json) };
}

function shortened(event: Envelope): AgentSessionEvent | AgentSessionEventDegradation {
  const member = event.type === 'tool-call' ? 'inputText' : 'text';
  const whole = event.payload[member];
  const mayBeCut = event.type === 'tool-call' || event.type === 'tool-result' || event.type === 'opaque';
  if (!mayBeCut || typeof whole !== 'string') return degraded('bytes');
  // Never between the halves of a pair, of which one alone would also take more room than both.
  const cutTo = (length: number): Envelope => {
    const text = whole.slice(0, (whole.charCodeAt(length - 1) & 0xfc00) === 0xd800 ? length - 1 : length);
    const cut = event.type === 'tool-call' ? { inputText: `${text}…` } : { text, truncated: true };
    return { ...event, payload: { ...event.payload, ...cut } };
  };
  if (!isAgentSessionEvent(cutTo(0))) return degraded('bytes');
  let low = 0;
  let high = whole.length;
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (inspectAiTaskGraph(cutTo(middle), AGENT_SESSION_EVENT_BYTES).ok) low = middle;
    else high = middle - 1;
  }
  const cut = cutTo(low);
  return isAgentSessionEvent(cut) ? cut : degraded('bytes');
}

/** Names what produced events or figures: the same tool and values give the same text, any other a different one. */
export function sourceId(providerId: string, values: Readonly<Record<string, string | number | null>>): string {
  return `source:${sha256Hex(canonicalJson2([providerId, values]))}`;
}
