/** The session of a task's current or last attempt, as the ledger keeps it. */
import { isBoolean } from '../../records/members.ts';
import {
  distinct,
  having,
  listOf,
  nullable,
  oneOf,
  optional,
  recordOf,
  shape,
  text,
  textLike,
  wholeNumber,
  type Test,
  type Tested,
} from '../../records/shapes.ts';
import { utf8Length } from '../../json/utf8.ts';
import {
  AI_TASK_CONTENT_LIMITS,
  isTaskContentBlobId,
  isTaskContentDigest,
  validateTaskContentIndex,
} from '../content.ts';
import { inspectAiTaskGraph } from '../graph.ts';
import { agentPermissionCatalogue, type AgentPermissionCatalogue } from '../permissions.ts';
import { validateAgentQuestionRequest } from '../questions.ts';
import {
  isImageCapabilities,
  isSelectionToken,
  validateAgentModelCatalogue,
  validateAgentSessionSelectionShape,
  validateStructuredSessionRoute,
} from '../session-models.ts';
import { isAgentTaskId, isAgentToken, isAgentWord, isAiTimestamp } from '../values.ts';
import { AGENT_PROMPT_QUEUE_LIMITS as QUEUE, SESSION_RECORD_LIMITS as LIMITS, TASK_LEDGER_LIMITS } from './limits.ts';

/**
 * The id is "prompt-" and 32 lower-case hex digits, 7 + 32 = 39 characters, which is why 39 is its
 * bound. A text of nothing but white space is refused, and so is one that holds a NUL. The UTF-8
 * size of the text is not settled here but in validateAgentPromptQueue.
 */
const isQueuedPrompt = shape({
  id: textLike(/^prompt-[0-9a-f]{32}$/, 39),
  text: having(text(1, QUEUE.textBytes), (prompt) => prompt.trim() !== '' && !prompt.includes('\0')),
  selection: shape({
    model: text(1, 256),
    effort: nullable(text(0, 64)),
    permissionMode: optional(isSelectionToken),
  }),
  attachments: having(validateTaskContentIndex, ({ length }) => length <= QUEUE.attachments),
  status: oneOf('queued', 'dispatching'),
});
export type AgentQueuedPrompt = Tested<typeof isQueuedPrompt>;

/**
 * Two prompts with one id make the whole queue invalid, even if they are otherwise equal.
 */
const isQueue = distinct(listOf(isQueuedPrompt, 0, QUEUE.entries), ({ id }) => id);

/** The prompts that wait for the session's next turns. */
export function validateAgentPromptQueue(value: unknown): value is readonly AgentQueuedPrompt[] {
  // The graph is inspected first, so that the member checks run only on a value whose total size
  // is within bounds.
  if (!inspectAiTaskGraph(value, QUEUE.graphBytes).ok || !isQueue(value)) return false;
  // Sizes are counted in UTF-8 bytes, where "é" takes two although its JavaScript length is one.
  // Each prompt must fit by itself and all of them together must fit the total, so a queue of
  // prompts that are each short enough can still be refused. An empty queue sums to 0 and passes.
  const sizes = value.map((prompt) => utf8Length(prompt.text));
  return (
    sizes.every((size) => size <= QUEUE.textBytes) && sizes.reduce((sum, size) => sum + size, 0) <= QUEUE.totalTextBytes
  );
}

/**
 * The type below and the check in isSession both derive from this list, so a state added here is
 * accepted by both at once. Whether it ends the session has to be said separately in
 * AGENT_SESSION_FINAL_STATES.
 */
export const AGENT_SESSION_STATES = Object.freeze([
  'running',
  'awaiting-input',
  'awaiting-permission',
  'exited',
  'failed',
  'cancelled',
  'interrupted',
] as const);
export type AgentSessionState = (typeof AGENT_SESSION_STATES)[number];

/** The session is over. Only such a record may outlive its task's generation. */
export const AGENT_SESSION_FINAL_STATES: readonly AgentSessionState[] = Object.freeze([
  'exited',
  'failed',
  'cancelled',
  'interrupted',
]);

/**
 * Sequence numbers of a segment begin at 1. That firstSeq does not lie behind lastSeq is a rule
 * between two members, which validateAgentSessionRecord checks.
 */
const isSegment = shape({
  blobId: isTaskContentBlobId,
  digest: isTaskContentDigest,
  bytes: wholeNumber(0, AI_TASK_CONTENT_LIMITS.blobBytes),
  mediaType: oneOf('application/x-ndjson'),
  displayName: oneOf(null),
  firstSeq: wholeNumber(1),
  lastSeq: wholeNumber(1),
  /** How often its events were merged from smaller segments. */
  compaction: wholeNumber(),
});
export type AgentTranscriptSegment = Tested<typeof isSegment>;

const isRequestId = text(1, 1024);

const isPermissionRow = shape({
  requestId: isRequestId,
  eventId: optional(text(1, 512)),
  toolName: optional(text(1, 1024)),
  status: oneOf('pending', 'allowed', 'denied', 'cancelled'),
  /** Something was hidden from the person, or the request reaches for what should be looked at twice. */
  sensitive: optional(isBoolean),
});
export type AgentPermissionRow = Tested<typeof isPermissionRow>;

/**
 * The row keeps the whole request, so its id is read from within it when isSession looks for
 * duplicates.
 */
const isQuestionRow = shape({
  request: validateAgentQuestionRequest,
  eventId: text(1, 512),
  status: oneOf('pending', 'answered', 'cancelled'),
});

/**
 * Turns a function that answers null for a bad catalogue into a type guard. What it returns
 * otherwise is dropped: the record keeps the value it was given.
 */
const isPermissionCatalogue: Test<AgentPermissionCatalogue> = (value): value is AgentPermissionCatalogue =>
  agentPermissionCatalogue(value) !== null;

/**
 * Checks each member by itself; how the sequence numbers relate is left to
 * validateAgentSessionRecord. Permissions and questions are each distinct by request id, so an
 * answer finds one row at most in its list.
 */
const isSession = shape({
  schemaVersion: optional(oneOf(1)),
  ownerId: isAgentToken,
  projectKey: isAgentToken,
  taskId: isAgentTaskId,
  attemptId: isAgentToken,
  generation: wholeNumber(1),
  windowId: wholeNumber(1),
  /** The running program that holds the session, so that another one can tell it from a dead one's. */
  instanceId: optional(isAgentToken),
  /** The tool's own id of it. */
  sessionId: nullable(text(1, 1024)),
  providerId: isAgentToken,
  transportVersion: isAgentToken,
  workspace: shape({ kind: isAgentWord, id: optional(isAgentToken) }),
  route: optional(validateStructuredSessionRoute),
  revision: wholeNumber(),
  state: oneOf(...AGENT_SESSION_STATES),
  failureCode: optional(textLike(/^[a-z][a-z0-9_]*$/, 128)),
  startedAt: optional(isAiTimestamp),
  selection: validateAgentSessionSelectionShape,
  lastSeq: wholeNumber(),
  readSeq: wholeNumber(),
  /** Where the latest turn ended. */
  completedSeq: optional(nullable(wholeNumber())),
  permissions: distinct(listOf(isPermissionRow, 0, LIMITS.requests), ({ requestId }) => requestId),
  questions: distinct(listOf(isQuestionRow, 0, LIMITS.requests), ({ request }) => request.requestId),
  promptQueue: validateAgentPromptQueue,
  attachments: validateTaskContentIndex,
  transcript: listOf(isSegment, 0, LIMITS.transcriptSegments),
  modelCatalogue: optional(validateAgentModelCatalogue),
  models: distinct(listOf(isSelectionToken, 0, LIMITS.models)),
  efforts: distinct(listOf(isSelectionToken, 0, LIMITS.efforts)),
  modelImageCapabilities: optional(recordOf(isSelectionToken, isImageCapabilities, LIMITS.models)),
  imageCapabilities: optional(isImageCapabilities),
  permissionCatalogue: optional(isPermissionCatalogue),
});
export type AgentSessionRecord = Tested<typeof isSession>;

export function validateAgentSessionRecord(value: unknown): value is AgentSessionRecord {
  // The size bound is that of a whole ledger file, and it is tested before the members are.
  if (!inspectAiTaskGraph(value, TASK_LEDGER_LIMITS.fileBytes).ok || !isSession(value)) return false;
  // Nothing can be read or completed beyond the last event. With lastSeq 5, a readSeq of 5 passes
  // and a completedSeq of 6 fails; a completedSeq that is absent or null counts as 0. A segment
  // with a single event has equal ends and passes.
  return (
    value.readSeq <= value.lastSeq &&
    (value.completedSeq ?? 0) <= value.lastSeq &&
    value.transcript.every(({ firstSeq, lastSeq }) => firstSeq <= lastSeq)
  );
}

/**
 * False for "running" and for both states that await the person.
 */
export function isFinalSessionState(state: AgentSessionState): boolean {
  return AGENT_SESSION_FINAL_STATES.includes(state);
}
