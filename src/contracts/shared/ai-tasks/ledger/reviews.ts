/** The changes of one turn, as the person reviews them. */
import { isBoolean, isRecord } from '../../records/members.ts';
import {
  distinct,
  having,
  listOf,
  nullable,
  oneOf,
  optional,
  shape,
  text,
  wholeNumber,
  type Test,
  type Tested,
} from '../../records/shapes.ts';
import { utf8Length } from '../../json/utf8.ts';
import { AI_TASK_CONTENT_LIMITS, isTaskContentBlobId, isTaskContentDigest } from '../content.ts';
import { inspectAiTaskGraph } from '../graph.ts';
import { EDITOR_AI_LIMITS } from '../limits.ts';
import { isAgentTaskId, isAgentToken, isAiTimestamp, isSha256 } from '../values.ts';
import { TASK_LEDGER_LIMITS } from './limits.ts';

const byId = ({ id }: { readonly id: string }): string => id;
/** The id that a file's editor gives one element of it. */
export const isElementId: Test<string> = (value): value is string =>
  typeof value === 'string' && value !== '' && value.length <= 128 && utf8Length(value) <= 128;

/** A file's bytes by their digest. A file that doesn't exist has none. */
export const isReviewFileImage = shape({
  digest: isSha256,
  size: wholeNumber(),
  executable: isBoolean,
  /** It is a symbolic link, and its bytes are where it leads. */
  link: optional(oneOf(true)),
});
export type ReviewFileImage = Tested<typeof isReviewFileImage>;

export const isReviewElement = shape({ id: isElementId, kind: oneOf('added', 'deleted', 'modified') });
export const isElementDecision = shape({ id: isElementId, decision: oneOf('accept', 'reject') });

interface Decided {
  readonly elements: readonly { readonly id: string }[];
  readonly decisions: readonly { readonly id: string }[];
}

/** Not every element needs a decision. */
export function decidesOwnElements({ elements, decisions }: Decided): boolean {
  const known = new Set(elements.map(byId));
  return decisions.every(({ id }) => known.has(id));
}

/** A file that its editor shows as elements, each of which the person takes or leaves. */
export const isAgentElementReview = having(
  shape({
    schemaVersion: oneOf(1),
    elements: distinct(listOf(isReviewElement, 1, EDITOR_AI_LIMITS.elements), byId),
    decisions: distinct(listOf(isElementDecision, 0, EDITOR_AI_LIMITS.elements), byId),
    /** What the decisions make of the file. */
    reviewedImage: nullable(having(isReviewFileImage, ({ size }) => size <= EDITOR_AI_LIMITS.documentBytes)),
  }),
  decidesOwnElements,
);
export type AgentElementReview = Tested<typeof isAgentElementReview>;

export const AGENT_REVIEW_STATUSES = Object.freeze([
  'pending',
  'accepted',
  'rejected',
  'restored',
  'unavailable',
] as const);
const isDecision = oneOf('pending', 'accepted', 'rejected');
const { maxArrayItems } = TASK_LEDGER_LIMITS.graph;

const isReviewedFile = shape({
  path: text(1, 4096),
  hunks: distinct(listOf(shape({ id: text(1, 4200), status: isDecision }), 0, maxArrayItems), byId),
  elementReview: optional(isAgentElementReview),
});
export type AgentReviewFile = Tested<typeof isReviewedFile>;

/** Describes the snapshot that the turn began with. Only the workspaces' own code reads it. */
const isBaseline = (value: unknown): value is Readonly<Record<string, unknown>> =>
  isRecord(value) && inspectAiTaskGraph(value, 64 * 1024).ok;

const hasGroupForm = shape({
  schemaVersion: oneOf(1),
  id: isAgentToken,
  revision: wholeNumber(1),
  ownerId: isAgentToken,
  projectKey: isAgentToken,
  taskId: isAgentTaskId,
  attemptId: isAgentToken,
  generation: wholeNumber(1),
  /** Null for what a workstream's workspace was seen to hold. */
  sessionId: nullable(text(1, 1024)),
  turnId: text(1, 1024),
  observedAt: isAiTimestamp,
  status: oneOf(...AGENT_REVIEW_STATUSES),
  changes: nullable(
    shape({
      blobId: isTaskContentBlobId,
      digest: isTaskContentDigest,
      bytes: wholeNumber(0, AI_TASK_CONTENT_LIMITS.blobBytes),
    }),
  ),
  baseline: nullable(isBaseline),
  files: distinct(listOf(isReviewedFile, 0, maxArrayItems), ({ path }) => path),
  /** Why the turn's changes are unknown. */
  reasonCode: optional(isAgentToken),
  attribution: optional(shape({ kind: oneOf('workstream'), workstreamId: isAgentToken })),
});
export type AgentReviewGroup = Tested<typeof hasGroupForm>;

export function isAgentReviewGroup(value: unknown): value is AgentReviewGroup {
  if (!hasGroupForm(value)) return false;
  const isUnavailable = value.status === 'unavailable';
  return isUnavailable
    ? value.changes === null && value.files.length === 0 && value.reasonCode !== undefined
    : value.changes !== null;
}

export const areAgentReviews = distinct(listOf(isAgentReviewGroup, 0, AI_TASK_CONTENT_LIMITS.referencesPerTask), byId);
