/** How a task refers to bytes too large for its ledger: attachments, transcripts and changed files. */
import { isRecord } from '../records/members.ts';
import { listOf, nullable, oneOf, shape, textLike, wholeNumber, type Tested } from '../records/shapes.ts';
import { utf8Length } from '../json/utf8.ts';
import { isSha256Digest } from './values.ts';

const MIB = 1024 * 1024;

export const AI_TASK_CONTENT_LIMITS = Object.freeze({
  /** Holds a whole transcript segment, or the changed files of one turn. */
  blobBytes: 64 * MIB,
  /** Each reviewed turn takes one. */
  referencesPerTask: 1024,
  taskBytes: 512 * MIB,
  profileBytes: 4096 * MIB,
  indexBytes: 32 * MIB,
  textBytes: 8 * MIB,
  displayNameChars: 256,
  stagesPerCreate: 16,
});
const LIMITS = AI_TASK_CONTENT_LIMITS;

/** "derived" is what the host itself made of a task: its transcripts and the files that its turns changed. */
export const TASK_CONTENT_TRUSTS = Object.freeze(['user', 'generated-evidence', 'untrusted', 'derived'] as const);

export const isTaskContentBlobId = textLike(/^blob-[0-9a-f]{32}$/, 37);
export const isTaskContentDigest = isSha256Digest;
export const isTaskContentMediaType = textLike(
  /^[a-z0-9][a-z0-9!#$&^_.+-]*\/[a-z0-9][a-z0-9!#$&^_.+-]*(?:;[ ]?charset=[A-Za-z0-9._-]+)?$/,
  128,
);
/** One line, and no path. */
export const isTaskContentDisplayName = textLike(/^[^/\\\p{Cc}\p{Cs}]+$/u, LIMITS.displayNameChars);
/** What the bytes are to the task. Its plugin chooses the words. */
export const isTaskContentSlot = textLike(/^[a-z][A-Za-z0-9._-]*$/, 64);
export const isTaskContentTrust = oneOf(...TASK_CONTENT_TRUSTS);

const hasRowForm = shape({
  blobId: isTaskContentBlobId,
  digest: isTaskContentDigest,
  bytes: wholeNumber(0, LIMITS.blobBytes),
  mediaType: isTaskContentMediaType,
  displayName: nullable(isTaskContentDisplayName),
  slot: isTaskContentSlot,
  trust: isTaskContentTrust,
});
export type TaskContentRow = Tested<typeof hasRowForm>;

export function validateTaskContentEntry(value: unknown): value is TaskContentRow {
  return isRecord(value) && hasRowForm(value);
}

const isRowList = listOf(validateTaskContentEntry, 0, LIMITS.referencesPerTask);

/** The content rows of one task. Several may name one blob, and then agree about it. */
export function validateTaskContentIndex(value: unknown): value is readonly TaskContentRow[] {
  if (!isRowList(value)) return false;
  const first = new Map<string, TaskContentRow>();
  let total = 0;
  for (const row of value) {
    total += row.bytes;
    const same = first.get(row.blobId) ?? row;
    if (total > LIMITS.taskBytes || same.digest !== row.digest || same.bytes !== row.bytes) return false;
    first.set(row.blobId, same);
  }
  return true;
}

/** A text that may be staged as content. */
export function isTaskContentText(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length <= LIMITS.textBytes &&
    !value.includes('\0') &&
    value.isWellFormed() &&
    utf8Length(value) <= LIMITS.textBytes
  );
}

export const TASK_CONTENT_ERROR_CODES = Object.freeze([
  'task_content_invalid',
  'task_content_limit_exceeded',
  'task_content_quota_exceeded',
  'task_content_integrity_failure',
  'task_content_not_found',
  'task_content_stale',
] as const);
export type AgentTaskContentCode = (typeof TASK_CONTENT_ERROR_CODES)[number];
const isCode = oneOf(...TASK_CONTENT_ERROR_CODES);

/** Every refusal of the task content store. */
export class AgentTaskContentError extends Error {
  override readonly name = 'AgentTaskContentError';
  readonly code: AgentTaskContentCode;

  constructor(code: AgentTaskContentCode, options?: ErrorOptions) {
    super(code, options);
    this.code = code;
  }
}

/** Brings what was thrown into these codes, where its message is one of them; any other error stays as it is. */
export function contentError(thrown: unknown): Error {
  if (thrown instanceof AgentTaskContentError) return thrown;
  if (!(thrown instanceof Error)) return new Error('task_content_integrity_failure' satisfies AgentTaskContentCode);
  return isCode(thrown.message) ? new AgentTaskContentError(thrown.message, { cause: thrown }) : thrown;
}
