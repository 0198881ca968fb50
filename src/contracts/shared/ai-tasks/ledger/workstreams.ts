/** Tasks that work one after another in the same copy of the project, and commits that came of agents' work. */
import { isBoolean } from '../../records/members.ts';
import {
  distinct,
  having,
  listOf,
  nullable,
  oneOf,
  optional,
  shape,
  text,
  textLike,
  wholeNumber,
  type Test,
  type Tested,
} from '../../records/shapes.ts';
import { inspectAiTaskGraph } from '../graph.ts';
import { AI_TASK_DTO_BUDGETS } from '../limits.ts';
import { isAgentTaskId, isAgentToken, isAiTimestamp, isSha256Digest } from '../values.ts';
import { MAX_COMMIT_ATTRIBUTIONS, TASK_LEDGER_LIMITS } from './limits.ts';

const { tasks, graph } = TASK_LEDGER_LIMITS;

/**
 * A full Git object id in lower case, 40 digits for SHA-1 or 64 for SHA-256. Abbreviated ids are
 * refused.
 */
const isCommitId = textLike(/^(?:[0-9a-f]{40}|[0-9a-f]{64})$/, 64);

/**
 * A relative path with forward slashes. "/a" and "a//b" fail because splitting them leaves an
 * empty component, "C:/a" fails by its drive letter, and "../a" by its component that leads
 * upwards.
 */
const isDeliveredPath: Test<string> = (value): value is string =>
  typeof value === 'string' &&
  value !== '' &&
  value.length <= 4096 &&
  !value.includes('\\') &&
  !/^[A-Za-z]:/.test(value) &&
  value.split('/').every((component) => component !== '' && component !== '.' && component !== '..');

/**
 * Only a delivered workstream may have a delivery commit, though a delivered one may lack it.
 * Object.hasOwn looks at the member's presence, so it counts even if its value is undefined. The
 * change set's digest may go without its prefix; with it, 7 + 64 characters make 71.
 */
const isWorkstream = having(
  shape({
    schemaVersion: oneOf(1),
    id: isAgentToken,
    ownerId: isAgentToken,
    projectKey: isAgentToken,
    revision: wholeNumber(1),
    /** The lease that keeps the copy. */
    leaseRef: shape({ handle: isAgentToken, revision: isAgentToken }),
    state: oneOf('active', 'delivered', 'discarded'),
    taskIds: distinct(listOf(isAgentTaskId, 0, tasks)),
    /** What a plugin tracks the work by. */
    trackerRef: nullable(shape({ pluginId: isAgentToken, entityId: isAgentToken })),
    createdAt: isAiTimestamp,
    updatedAt: isAiTimestamp,
    deliveryCommit: optional(
      shape({
        sha: isCommitId,
        changeSetDigest: textLike(/^(?:sha256:)?[0-9a-f]{64}$/, 71),
        paths: distinct(listOf(isDeliveredPath, 0, graph.maxNodes)),
      }),
    ),
  }),
  (workstream) => !Object.hasOwn(workstream, 'deliveryCommit') || workstream.state === 'delivered',
);
export type AgentWorkstream = Tested<typeof isWorkstream>;

const areWorkstreams = distinct(listOf(isWorkstream, 0, tasks), ({ id }) => id);

export function validateAgentWorkstreams(value: unknown): value is readonly AgentWorkstream[] {
  // Inspects the graph with the ledger's own bounds in place of relying on the defaults, and only
  // then checks the members.
  return inspectAiTaskGraph(value, AI_TASK_DTO_BUDGETS.contextManifest, graph).ok && areWorkstreams(value);
}

const isAttribution = shape({
  sha: isCommitId,
  /** The review group whose files the commit contains. */
  changesetId: isAgentToken,
  taskId: isAgentTaskId,
  turnId: text(1, 1024),
  recordedAt: isAiTimestamp,
  paths: listOf(
    shape({ path: text(1, 4096), digest: isSha256Digest, size: wholeNumber(), executable: isBoolean }),
    0,
    graph.maxArrayItems,
  ),
});
export type CommitAttribution = Tested<typeof isAttribution>;

/**
 * One commit may be attributed to several review groups, and one group to several commits, but
 * each pair stands once. The NUL marks where the sha ends, which is unambiguous because a sha
 * holds only hex digits.
 */
export const areCommitAttributions = distinct(
  listOf(isAttribution, 0, MAX_COMMIT_ATTRIBUTIONS),
  ({ sha, changesetId }) => `${sha}\0${changesetId}`,
);
