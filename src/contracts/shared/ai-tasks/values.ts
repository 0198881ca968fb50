/** The small forms that all records of agent tasks share. */
import { isRecord } from '../records/members.ts';
import {
  distinct,
  either,
  having,
  listOf,
  nullable,
  recordOf,
  shape,
  text,
  textLike,
  type Test,
  type Tested,
} from '../records/shapes.ts';
import type { LocalizedText } from '../i18n/localized-text.ts';
import { MAX_EXECUTION_ASSOCIATIONS } from './limits.ts';

const ONE_LINE = /^\P{Cc}+$/u;

/** An owner, a project, an attempt, a review and the like. */
export const isAgentToken = textLike(ONE_LINE, 128);
/** A name that a tool made, or that was put together from other names. */
export const isAgentSourceId = textLike(ONE_LINE, 256);
export const isNullableToken = nullable(isAgentToken);

/** A task's own id, which also stands in the links that open it. */
export const isAgentTaskId = textLike(/^[A-Za-z0-9_][\w.:-]*$/, 128);

/** A word of a vocabulary that plugins add to: the kind of a subject, the id of a schema. */
export const isAgentWord = textLike(/^[a-z][A-Za-z0-9._/-]*$/, 128);

export const isSha256 = textLike(/^[0-9a-f]{64}$/, 64);
export const isSha256Digest = textLike(/^sha256:[0-9a-f]{64}$/, 71);

/** One line that a person reads. */
export const isShortText = text(1, 4096);

const TIMESTAMP = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d{3})?Z$/;

/** An instant as `toISOString` writes it, or the same without a fraction that is zero. */
export function isAiTimestamp(value: unknown): value is string {
  if (typeof value !== 'string' || !TIMESTAMP.test(value)) return false;
  const time = Date.parse(value);
  if (!Number.isFinite(time)) return false;
  const written = new Date(time).toISOString();
  return written === value || written.replace('.000Z', 'Z') === value;
}

export const actionRecord = isRecord;

/** A text with its translations. It is shown as it stands, so its bounds are all that matters. */
export const isPresentationText: Test<LocalizedText> = either(
  isShortText,
  having(
    recordOf((name) => name.length <= 64, isShortText, 64),
    (texts) => ['literal', 'fallback', 'en'].some((name) => Object.hasOwn(texts, name)),
  ),
) as Test<LocalizedText>;

/** Something outside the task to which its work is attributed. */
export const isExecutionAssociation = shape({
  namespace: isAgentToken,
  kind: isAgentToken,
  id: text(1, 1024),
  revision: text(1, 1024),
});
export type ExecutionAssociation = Tested<typeof isExecutionAssociation>;

/** The revision is not part of it: work on an older revision still counts for the same thing. */
export function executionAssociationKey({ namespace, kind, id }: ExecutionAssociation): string {
  return [namespace, kind, id].join('\0');
}

export const validateExecutionAssociations = distinct(
  listOf(isExecutionAssociation, 0, MAX_EXECUTION_ASSOCIATIONS),
  executionAssociationKey,
);

export function isSameExecutionAssociation(left: ExecutionAssociation, right: ExecutionAssociation): boolean {
  return executionAssociationKey(left) === executionAssociationKey(right) && left.revision === right.revision;
}
