/** Brings a legacy ledger to the shapes of its time: its plugin wrote members and paths that no ledger keeps. */
import { AI_TASK_CONTENT_LIMITS } from '#contracts/shared/ai-tasks/content.ts';
import { CONTEXT_MANIFEST_MEMBERS } from '#contracts/shared/ai-tasks/contexts.ts';
import { TASK_LEDGER_LIMITS as LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';
import { TASK_LEDGER_RECORD_MEMBERS } from '#contracts/shared/ai-tasks/ledger/records.ts';
import { TASK_LEDGER_RETENTION_STATES } from '#contracts/shared/ai-tasks/ledger/tasks.ts';
import { isRecord, isWholeNumber } from '#contracts/shared/records/members.ts';
import { contentDisplayName, lastPathSegment } from '../../content/display-name.ts';
import {
  LEGACY_LEDGER_RELINK_LIMITS,
  orderedReasons,
  recordsOf,
  taskIdOf,
  type LegacyAttachment,
  type LegacyRelinkMark,
  type LegacyRelinkReason,
} from './relink-report.ts';

type Loose = Record<string, unknown>;

/** What was found while one record was triaged. */
export interface TriageReport {
  /**
   * Names only, never the values. A name appears again for each row that had it.
   */
  readonly strippedFields: string[];
  readonly attachments: LegacyAttachment[];
  /** Records, items and facts that had unknown members, and were no attachments. */
  shapes: number;
}

/**
 * Taken from the record's current list of members, so a member added there is also kept in legacy
 * records.
 */
const RECORD_MEMBERS = Object.keys(TASK_LEDGER_RECORD_MEMBERS);
const MANIFEST_V2 = 2;
const ATTACHMENT_KINDS: readonly unknown[] = ['attachment', 'file', 'image'];
const UNNAMED = '<unnamed>';

/** A legacy path without its directories. A scheme before it stays. */
export function sanitizeLegacyContextReference(reference: unknown): unknown {
  // Values that are no path, even those of a wrong type, pass unchanged; this step only shortens
  // and never rejects.
  if (typeof reference !== 'string' || !/[/\\]/.test(reference)) return reference;
  const colon = reference.indexOf(':');
  // A colon counts as the end of a scheme only if no separator comes before it. "file:/a/b.txt"
  // becomes "file:b.txt", but in "/a:b/c.txt" the colon belongs to a directory and "c.txt" is
  // left.
  const isPrefixed = colon > 0 && !/[/\\]/.test(reference.slice(0, colon));
  const start = isPrefixed ? colon + 1 : 0;
  return reference.slice(0, start) + (lastPathSegment(reference.slice(start)) || UNNAMED);
}

export function displayNameOf(reference: unknown): string | null {
  if (typeof reference !== 'string') return null;
  // Without a colon indexOf gives -1, so the slice starts at 0 and takes the whole reference.
  const name = contentDisplayName(reference.slice(reference.indexOf(':') + 1));
  return name === UNNAMED ? null : name;
}

/**
 * Bare and prefixed hashes in either case come out in one form, so that they can be compared as
 * strings. Anything else gives null.
 */
function canonicalDigest(digest: unknown): string | null {
  const [, hex] = (typeof digest === 'string' && /^(?:sha256:)?([0-9a-f]{64})$/i.exec(digest)) || [];
  return hex === undefined ? null : `sha256:${hex.toLowerCase()}`;
}

/** Why an attachment's content must be given again. A legacy ledger never had more than its path. */
export function attachmentReason(item: Loose, strippedMembers: number): LegacyRelinkReason {
  const { truncated, originalBytes = null, bytes, revision, digest } = item;
  // The first reason that fits wins. Members that were dropped come first, because they leave the
  // meaning of the others in doubt.
  if (strippedMembers > 0) return 'attachment_shape_unknown';
  if (truncated === true || originalBytes !== null) return 'attachment_incomplete';
  // The second argument is the least number that matches, so an attachment of exactly blobBytes is
  // not oversized.
  if (isWholeNumber(bytes, AI_TASK_CONTENT_LIMITS.blobBytes + 1)) return 'attachment_oversized';
  // Only a revision that starts with "content:" names a hash. For others this is false or
  // undefined, and the comparison is skipped.
  const content = typeof revision === 'string' && /^content:(.*)$/s.exec(revision)?.[1];
  const isOther = typeof content === 'string' && canonicalDigest(content) !== canonicalDigest(digest);
  return isOther ? 'attachment_digest_mismatch' : 'attachment_path_only';
}

/** The record without members that are not in the list, each of which is reported. */
function stripped(value: Loose, members: readonly string[], report: TriageReport): [kept: Loose, dropped: number] {
  const foreign = Object.keys(value).filter((name) => !members.includes(name));
  // The very same object comes back when nothing is foreign, so callers must copy it before they
  // change it.
  if (foreign.length === 0) return [value, 0];
  report.strippedFields.push(...foreign);
  return [Object.fromEntries(Object.entries(value).filter(([name]) => members.includes(name))), foreign.length];
}

function withCleanReference(value: unknown): unknown {
  if (!isRecord(value) || typeof value['reference'] !== 'string') return value;
  return { ...value, reference: sanitizeLegacyContextReference(value['reference']) };
}

function triageItem(item: Loose, members: readonly string[], report: TriageReport): Loose {
  const [kept, dropped] = stripped(item, members, report);
  const { source, bytes, digest } = item;
  // The kind is read from the item as it was stored. An attachment is reported even if it lost no
  // member, since its content must be given again anyway; its own reason tells of dropped members,
  // so shapes is not raised for it.
  if (isRecord(source) && ATTACHMENT_KINDS.includes(source['kind'])) {
    report.attachments.push({
      kind: String(source['kind']),
      displayName: displayNameOf(source['reference']),
      bytes: isWholeNumber(bytes) ? bytes : null,
      digest: canonicalDigest(digest),
      reason: attachmentReason(item, dropped),
    });
  } else if (dropped > 0) report.shapes += 1;
  // Without this copy the assignments below could write into the ledger that was passed in, as
  // stripped may return its input.
  const clean = { ...kept };
  for (const name of ['source', 'provenance']) if (name in clean) clean[name] = withCleanReference(clean[name]);
  return clean;
}

function triageFact(fact: Loose, members: readonly string[], report: TriageReport): Loose {
  // An empty list means that no members are known for facts of this manifest version. Stripping by
  // it would leave each fact empty, so they stay whole.
  const [kept, dropped] = members.length > 0 ? stripped(fact, members, report) : [fact, 0];
  if (dropped > 0) report.shapes += 1;
  return 'source' in kept ? { ...kept, source: withCleanReference(kept['source']) } : kept;
}

export function triageManifest(manifest: unknown, report: TriageReport): unknown {
  if (!isRecord(manifest)) return manifest;
  // Any version but 2, even a missing one, is read by the member lists of version 1.
  const members = CONTEXT_MANIFEST_MEMBERS[manifest['schemaVersion'] === MANIFEST_V2 ? MANIFEST_V2 : 1];
  const each = (name: 'items' | 'facts', triage: (row: Loose) => Loose): Loose => {
    const rows = manifest[name];
    // An empty object adds nothing to the spread below, so the manifest keeps what it had under
    // this name.
    if (!Array.isArray(rows) || rows.length > LIMITS.graph.maxArrayItems) return {};
    return { [name]: rows.map((row: unknown) => (isRecord(row) ? triage(row) : row)) };
  };
  return {
    ...manifest,
    ...each('items', (item) => triageItem(item, members.item, report)),
    ...each('facts', (fact) => triageFact(fact, members.fact, report)),
  };
}

export function triageRecord(record: unknown): { readonly record: unknown; readonly report: TriageReport } {
  const report: TriageReport = { strippedFields: [], attachments: [], shapes: 0 };
  // What is no record is passed on with an empty report, so that the records after it keep their
  // index.
  if (!isRecord(record)) return { record, report };
  const [kept, dropped] = stripped(record, RECORD_MEMBERS, report);
  // Counts once for the record, however many members it lost. All its manifests then add to the
  // same report.
  if (dropped > 0) report.shapes += 1;
  const { contexts } = kept;
  const areTriaged = Array.isArray(contexts) && contexts.length <= LIMITS.contextsPerTask;
  const triaged = areTriaged ? { contexts: contexts.map((manifest) => triageManifest(manifest, report)) } : {};
  return { record: { ...kept, ...triaged }, report };
}

/**
 * A record without a readable task counts as open, and so its mark becomes unavailable.
 */
function isClosed(record: unknown): boolean {
  const task = isRecord(record) ? record['task'] : null;
  const closed: readonly unknown[] = TASK_LEDGER_RETENTION_STATES;
  return isRecord(task) && closed.includes(task['state']);
}

export interface TriagedLedger {
  readonly value: unknown;
  readonly marks: readonly LegacyRelinkMark[];
}

export function triageLegacyTaskLedger(value: unknown): TriagedLedger {
  const records = recordsOf(value);
  // An empty or overlong list is returned as it came, without marks; whether it is a ledger is for
  // the importer to decide.
  if (records.length === 0 || records.length > LIMITS.tasks) return { value, marks: [] };
  const triaged = records.map(triageRecord);
  // The cap shortens the lists, not the reasons: of 20 attachments 16 are listed and 4 counted as
  // omitted, while the reasons come from all 20. Stripped names beyond the cap are not counted.
  const { attachmentsPerRecord } = LEGACY_LEDGER_RELINK_LIMITS;
  const marks = triaged.flatMap(({ record, report: { attachments, shapes, strippedFields } }, index) => {
    if (attachments.length === 0 && shapes === 0) return [];
    const reasons = attachments.map(({ reason }) => reason);
    if (shapes > 0) reasons.push('attachment_shape_unknown');
    const canRelink = isClosed(record);
    if (!canRelink) reasons.push('continuation_needs_relink');
    return {
      index,
      taskId: taskIdOf(record),
      status: canRelink ? ('needs_relink' as const) : ('unavailable' as const),
      reasons: orderedReasons(reasons),
      attachments: attachments.slice(0, attachmentsPerRecord),
      omittedAttachments: Math.max(0, attachments.length - attachmentsPerRecord),
      strippedFields: strippedFields.slice(0, attachmentsPerRecord),
    };
  });
  // The cast holds because recordsOf finds records only in an object. Records keep their number
  // and order, which lets the marks and the later relink report point at them by index.
  return { value: { ...(value as Loose), records: triaged.map(({ record }) => record) }, marks };
}
