/** What the import of a legacy ledger can't carry over, record by record, for the person to mend. */
import { isRecord } from '#contracts/shared/records/members.ts';

/** In this order they are told. */
export const LEGACY_RECORD_RELINK_REASONS = Object.freeze([
  'attachment_shape_unknown',
  'attachment_incomplete',
  'attachment_oversized',
  'attachment_digest_mismatch',
  'attachment_path_only',
  'continuation_needs_relink',
  'record_schema_invalid',
] as const);
export type LegacyRelinkReason = (typeof LEGACY_RECORD_RELINK_REASONS)[number];

export const LEGACY_LEDGER_RELINK_LIMITS = Object.freeze({
  /** Of attachments, and of stripped members, that one mark lists. */
  attachmentsPerRecord: 16,
  records: 256,
});

export interface LegacyAttachment {
  readonly kind: string;
  readonly displayName: string | null;
  readonly bytes: number | null;
  readonly digest: string | null;
  readonly reason: LegacyRelinkReason;
}

export interface LegacyRelinkMark {
  /** The record's place in the legacy ledger. */
  readonly index: number;
  readonly taskId: string | null;
  /** "unavailable" for a task that can't go on, or was not imported at all. */
  readonly status: 'needs_relink' | 'unavailable';
  readonly reasons: readonly LegacyRelinkReason[];
  readonly attachments: readonly LegacyAttachment[];
  readonly omittedAttachments: number;
  /** The names of members that no ledger of that time had. */
  readonly strippedFields: readonly string[];
}

export function orderedReasons(reasons: Iterable<LegacyRelinkReason>): readonly LegacyRelinkReason[] {
  const given = new Set(reasons);
  return LEGACY_RECORD_RELINK_REASONS.filter((reason) => given.has(reason));
}

export function recordsOf(ledger: unknown): readonly unknown[] {
  const records: unknown = isRecord(ledger) ? ledger['records'] : null;
  return Array.isArray(records) ? records : [];
}

export function taskIdOf(record: unknown): string | null {
  const task = isRecord(record) ? record['task'] : null;
  const id = isRecord(task) ? task['id'] : null;
  return typeof id === 'string' ? id : null;
}

function frozenMark(mark: LegacyRelinkMark): LegacyRelinkMark {
  const { reasons, attachments, strippedFields } = mark;
  return Object.freeze({
    ...mark,
    reasons: Object.freeze([...reasons]),
    attachments: Object.freeze(attachments.map((attachment) => Object.freeze({ ...attachment }))),
    strippedFields: Object.freeze([...strippedFields]),
  });
}

/** Adds what was not imported. Of several records with one task id, the first were. */
export function legacyLedgerRelinkReport(
  legacy: unknown,
  marks: readonly LegacyRelinkMark[],
  keptTaskIds: readonly string[],
): readonly LegacyRelinkMark[] {
  const byIndex = new Map(marks.map((mark) => [mark.index, mark]));
  const left = new Map<string, number>();
  for (const id of keptTaskIds) left.set(id, (left.get(id) ?? 0) + 1);
  for (const [index, record] of recordsOf(legacy).entries()) {
    const taskId = taskIdOf(record);
    const count = taskId === null ? 0 : (left.get(taskId) ?? 0);
    if (taskId !== null && count > 0) {
      left.set(taskId, count - 1);
      continue;
    }
    const mark = byIndex.get(index);
    byIndex.set(index, {
      ...(mark ?? { index, taskId, attachments: [], omittedAttachments: 0, strippedFields: [] }),
      status: 'unavailable',
      reasons: orderedReasons([...(mark?.reasons ?? []), 'record_schema_invalid']),
    });
  }
  const sorted = [...byIndex.values()].toSorted((one, other) => one.index - other.index);
  return Object.freeze(sorted.slice(0, LEGACY_LEDGER_RELINK_LIMITS.records).map(frozenMark));
}
