/** What the owner plugin may send about reviews and workstreams. Its owner and project are the caller's. */
import { isPluginOpaqueRef } from '#contracts/plugin-api/contracts/refs.ts';
import { TASK_LEDGER_LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';
import { isAgentSourceId, isAgentTaskId, isAgentToken, isSha256 } from '#contracts/shared/ai-tasks/values.ts';
import {
  either,
  listOf,
  nullable,
  oneOf,
  optional,
  shape,
  text,
  wholeNumber,
} from '#contracts/shared/records/shapes.ts';
import { isRecord } from '#contracts/shared/records/members.ts';

/**
 * Bounds both the number of files in one decision about hunks and the number of hunks in each
 * file.
 */
const { maxArrayItems } = TASK_LEDGER_LIMITS.graph;
const isPath = text(1, 4096);
/**
 * Refuses only a missing value; null passes. A field checked with this must be present, but its
 * content is not judged here.
 */
const any = (value: unknown): value is unknown => value !== undefined;

/**
 * These five need only be present. Whoever takes the request must still check what they hold.
 */
const TURN = { taskId: any, attemptId: any, generation: any, turnId: any, sessionId: any };
/**
 * Unlike the members spread into it, the id and the revision are checked for their form.
 */
const REVIEW = { ...TURN, id: isAgentToken, revision: wholeNumber(1) };
const ATTEMPT = { taskId: isAgentTaskId, attemptId: isAgentToken, generation: wholeNumber(1) };
const STREAM = { id: isAgentToken, revision: wholeNumber(1) };
/**
 * Spread into the requests that make a workstream. The reference may be left out or be null, but
 * if given it needs both ids.
 */
const TRACKER = { trackerRef: optional(nullable(shape({ pluginId: isAgentToken, entityId: isAgentToken }))) };

/** As the person writes it. Git has the last word on the name. */
const isBranch = text(1, 255);
/**
 * Up to 65536, far more than the 255 of a branch name.
 */
const isMessage = text(1, 64 * 1024);

export const isFileSessionsRequest = shape({ rootRef: isPluginOpaqueRef, path: isPath });
/** Of one task, or of all. */
export const isReviewListRequest = shape({ taskId: optional(isAgentTaskId) });
export const isReviewRequest = shape(REVIEW);
/**
 * Without a cursor, or with null, no position in the file is named.
 */
export const isReviewFileRequest = shape({ ...REVIEW, path: isPath, cursor: optional(nullable(wholeNumber())) });
export const isReviewElementsRequest = shape({
  ...REVIEW,
  path: isPath,
  expectedDigest: isSha256,
  elementDecision: isRecord,
});
/**
 * An empty decision is refused: at least one file, and at least one hunk in each. A hunk id such
 * as `file:link` can contain a path, so its limit is above the 4096 of a path.
 */
export const isReviewHunksRequest = shape({
  ...REVIEW,
  decision: oneOf('accept', 'reject'),
  selections: listOf(shape({ path: isPath, hunkIds: listOf(text(1, 4200), 1, maxArrayItems) }), 1, maxArrayItems),
});
export const isRestoreRequest = shape({ ...TURN, token: isAgentToken });

export const isCreateRequest = shape({ ...ATTEMPT, ...TRACKER, id: isAgentToken });
/** The copy that the task has already. */
export const isAdoptRequest = shape({ ...ATTEMPT, ...TRACKER, id: isAgentToken });
export const isAttachRequest = shape({ ...STREAM, taskId: isAgentTaskId });
/**
 * Names a whole attempt, where attaching names only the task.
 */
export const isBindRequest = shape({ ...STREAM, ...ATTEMPT });
export const isStreamRequest = shape(STREAM);
/** With a branch the answer has what its delivery must name. */
export const isStreamReviewRequest = shape({
  ...STREAM,
  branch: optional(shape({ branch: isBranch, message: isMessage })),
});
/**
 * The review values tie the delivery to what was looked at. A branch must also name the digest of
 * its proposal, with the same branch and message; the working copy needs nothing but its kind.
 */
export const isDeliverRequest = shape({
  ...STREAM,
  review: shape({ leaseRevision: wholeNumber(1), digest: isAgentSourceId, key: isAgentSourceId }),
  target: either(
    shape({ kind: oneOf('working-copy') }),
    shape({ kind: oneOf('branch'), proposalDigest: isAgentSourceId, branch: isBranch, message: isMessage }),
  ),
});
export const isDiscardRequest = shape({ ...STREAM, token: isAgentToken });
