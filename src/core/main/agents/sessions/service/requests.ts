/** What the owner plugin may send with each operation. */
import { validateTaskContentIndex } from '#contracts/shared/ai-tasks/content.ts';
import { AGENT_PROMPT_QUEUE_LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';
import {
  validateAgentSessionSelectionShape,
  validateStructuredSessionRoute,
} from '#contracts/shared/ai-tasks/session-models.ts';
import { isAgentTaskId, isAgentToken } from '#contracts/shared/ai-tasks/values.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { nullable, oneOf, optional, shape, text, wholeNumber, type Test } from '#contracts/shared/records/shapes.ts';
import { isPluginOpaqueRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { SessionRequest } from './contract.ts';

/**
 * Spread into nearly every request below, so a change here changes them all. Only the probe goes
 * without it, as it asks about a tool and not about an attempt.
 */
const IDENTITY = { taskId: isAgentTaskId, attemptId: isAgentToken, generation: wholeNumber(1) };
const isRequestId = text(1, 1024);

export const isStartRequest = shape({
  ...IDENTITY,
  kind: optional(oneOf('structured-session')),
  /** The agent tool, and the version that "probe" has told. */
  runtimeId: isAgentToken,
  version: isAgentToken,
  selection: validateAgentSessionSelectionShape,
  /** "isolated" works in the workstream's copy, and "read-only" looks at one that goes with the session. */
  workspaceChoice: oneOf('project', 'isolated', 'read-only'),
  workstreamId: optional(isAgentToken),
  workstream: optional(shape({ id: isAgentToken, revision: wholeNumber(1) })),
  route: optional(validateStructuredSessionRoute),
  automationRunId: optional(isAgentToken),
});

/**
 * For a prompt that waits in the queue. Its text may be empty, and its attachments must be given,
 * whereas a direct input may leave them out.
 */
const PROMPT = {
  text: text(0, AGENT_PROMPT_QUEUE_LIMITS.textBytes),
  selection: validateAgentSessionSelectionShape,
  attachments: validateTaskContentIndex,
};

/**
 * A function around the two tests, not a list of them: they are constants defined further down,
 * and they are first touched when a request arrives.
 */
const isImageReference = (value: unknown): boolean => isResource(value) || isProjectFile(value);
const isResource = shape({ kind: oneOf('resource'), resource: isPluginOpaqueRef });
/**
 * The place is told as an opaque root and a path under it. Here the path is checked for its length
 * alone.
 */
const isProjectFile = shape({ kind: oneOf('project'), root: isPluginOpaqueRef, path: text(1, 4096) });

export const isProbeRequest = shape({ runtimeId: isAgentToken });
export const isIdentityRequest = shape(IDENTITY);
export const isInputRequest = shape({
  ...IDENTITY,
  // Its length is the session's to judge.
  text: (value: unknown): value is string => typeof value === 'string',
  selection: validateAgentSessionSelectionShape,
  attachments: optional(validateTaskContentIndex),
});
export const isPermissionRequest = shape({
  ...IDENTITY,
  requestId: isRequestId,
  // Asks only that there is an answer. Null and false pass, and their meaning is left to whoever
  // handles the request.
  answer: (value: unknown): value is unknown => value !== undefined,
});
export const isAnswerRequest = shape({ ...IDENTITY, answer: isRecord });
/**
 * Any record passes; what it holds is not looked at here.
 */
export const isAskRequest = shape({ ...IDENTITY, request: isRecord });
/**
 * The prompt has to be complete. Unlike in an edit, null is refused.
 */
export const isQueueAddRequest = shape({ ...IDENTITY, prompt: shape(PROMPT) });
export const isQueueEditRequest = shape({
  ...IDENTITY,
  id: isAgentToken,
  /** Null takes it out of the queue. */
  prompt: nullable(shape(PROMPT)),
});
export const isStageImageRequest = shape({
  ...IDENTITY,
  image: isImageReference,
  selection: optional(validateAgentSessionSelectionShape),
});
export const isMarkReadRequest = shape({
  ...IDENTITY,
  // Anything but undefined passes, so this is no proof of a number.
  seq: (value: unknown): value is unknown => value !== undefined,
});
/**
 * Without a cursor the request still passes, and where the page begins is decided by the read
 * itself.
 */
export const isReadRequest = shape({
  ...IDENTITY,
  cursor: optional(wholeNumber()),
});

/** Throws "agent_session_request_invalid" for anything else. */
export function requested<Request>(test: Test<Request>, input: unknown): Request {
  // Gives back the very object that came in, now with its type. Nothing is copied or filled in.
  if (!test(input)) throw new Error('agent_session_request_invalid');
  return input;
}

/**
 * A much weaker check than `requested`: the members stay unknown, and each one must be checked
 * before use, as `identity` in the runtime service does.
 */
export function requestRecord(input: unknown): SessionRequest {
  if (!isRecord(input)) throw new Error('agent_session_request_invalid');
  return input;
}
