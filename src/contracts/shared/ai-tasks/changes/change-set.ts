/** What an agent changed, file by file. The bytes lie in the snapshot that the agent worked in, by their digest. */
import { portablePathIssue } from '../../files/portable-path.ts';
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
  type Test,
  type Tested,
} from '../../records/shapes.ts';
import { AI_TASK_GRAPH_LIMITS } from '../limits.ts';
import { isReviewFileImage, type ReviewFileImage } from '../ledger/reviews.ts';
import { isSha256Digest } from '../values.ts';

/** A file's digest, size and execute permission. A file that doesn't exist has no image. */
export type AgentFileImage = ReviewFileImage;

export const AGENT_CHANGE_SET_FORMAT = 'agent-change-set@1';

/** Each is a record in graphs that hold no longer lists. */
export const MAX_AGENT_CHANGES = AI_TASK_GRAPH_LIMITS.maxArrayItems;

/** A path that exists on every system, written with "/", below the root of the project. */
export const isAgentChangePath: Test<string> = (value): value is string => portablePathIssue(value) === null;

const hasChangeForm = shape({
  kind: oneOf('create', 'replace', 'delete', 'rename'),
  path: isAgentChangePath,
  /** The old path, of a rename only. */
  from: optional(nullable(isAgentChangePath)),
  /** Whether the bytes after the change are strict UTF-8. A deleted file has none. */
  content: oneOf('text', 'opaque', 'none'),
  before: nullable(isReviewFileImage),
  after: nullable(isReviewFileImage),
  /** The execute permission differs before and after. */
  modeChanged: isBoolean,
});

const HAS_BEFORE: Readonly<Record<string, boolean>> = { create: false, replace: true, delete: true, rename: true };

export const isAgentChange = having(hasChangeForm, ({ kind, path, from, content, before, after, modeChanged }) => {
  const hasAfter = kind !== 'delete';
  return (
    (kind === 'rename' ? typeof from === 'string' && from !== path : (from ?? null) === null) &&
    HAS_BEFORE[kind] === (before !== null) &&
    hasAfter === (after !== null) &&
    hasAfter === (content !== 'none') &&
    modeChanged === (before !== null && after !== null && before.executable !== after.executable)
  );
});
export type AgentChange = Tested<typeof isAgentChange>;

/** Its digest is "sha256:" and the SHA-256 of the canonical JSON of all its other members. */
export const isAgentChangeSet = shape({
  format: oneOf(AGENT_CHANGE_SET_FORMAT),
  digest: isSha256Digest,
  /** The lease or attempt whose work it is. */
  attemptId: text(1, 256),
  generationId: text(1, 64),
  /** The commit of the private repository that the changes start from. */
  baselineCommit: text(40, 64),
  entries: distinct(listOf(isAgentChange, 0, MAX_AGENT_CHANGES), ({ path }) => path),
});
export type AgentChangeSet = Tested<typeof isAgentChangeSet>;
