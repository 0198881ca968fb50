/** The text of a task ledger: how it is read, checked, put in order and written. */
import { checkParsedJson, inspectAiTaskGraph, type AiTaskGraphInspection } from '#contracts/shared/ai-tasks/graph.ts';
import { TASK_LEDGER_LIMITS as LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';
import {
  TASK_LEDGER_RECORD_MEMBERS,
  TASK_LEDGER_SCHEMA_VERSION,
  type TaskLedgerDocument,
  type TaskLedgerRecord,
} from '#contracts/shared/ai-tasks/ledger/records.ts';
import { areCommitAttributions, validateAgentWorkstreams } from '#contracts/shared/ai-tasks/ledger/workstreams.ts';
import { canonicalJson2 } from '#contracts/shared/json/canonical.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { listOf, oneOf, optional, shape, wholeNumber } from '#contracts/shared/records/shapes.ts';
import { TaskLedgerError } from './errors.ts';
import { migrateLedger } from './migration.ts';
import { freezeJson, isLedgerRecord, recordText, soundRecord, takeRecords } from './sound-records.ts';

type EnvelopeFault = 'limit' | 'graph' | 'schema' | 'duplicate';
export type EnvelopeInspection =
  | { readonly ok: true; readonly bytes: number; readonly document: TaskLedgerDocument }
  | { readonly ok: false; readonly reason: EnvelopeFault };

const isEnvelope = shape({
  schemaVersion: oneOf(TASK_LEDGER_SCHEMA_VERSION),
  ledgerRevision: wholeNumber(),
  records: listOf(isLedgerRecord, 0, LIMITS.tasks),
  workstreams: validateAgentWorkstreams,
  commitAttributions: optional(areCommitAttributions),
});

/** Measures a ledger. What its known entries take was found when they were checked. */
function measureLedger(value: unknown): AiTaskGraphInspection {
  const { fileBytes, graph } = LIMITS;
  const records: unknown = isRecord(value) ? value['records'] : null;
  if (!Array.isArray(records)) return inspectAiTaskGraph(value, fileBytes - 1, graph);
  const others: unknown[] = [];
  let bytes = 0;
  let nodes = 0;
  for (const record of records) {
    const known = soundRecord(record);
    if (known) {
      // With the comma before the next one.
      bytes += known.bytes + 1;
      nodes += known.nodes;
    } else others.push(record);
  }
  if (others.length === 0 && bytes > 0) bytes -= 1;
  const left = { ...graph, maxNodes: graph.maxNodes - nodes };
  const rest = inspectAiTaskGraph({ ...(value as object), records: others }, fileBytes - 1 - bytes, left);
  return rest.ok ? { ok: true, bytes: rest.bytes + bytes } : rest;
}

/** Checks a ledger in its current form. Its size counts the line feed that ends its text. */
export function inspectEnvelope(value: unknown): EnvelopeInspection {
  const measured = measureLedger(value);
  if (!measured.ok) return { ok: false, reason: measured.reason === 'bytes' ? 'limit' : 'graph' };
  if (!isEnvelope(value)) return { ok: false, reason: 'schema' };
  const tasks = new Set(value.records.map(({ task }) => task.id));
  const areOwn = value.workstreams.every(({ taskIds }) => taskIds.every((id) => tasks.has(id)));
  if (!areOwn) return { ok: false, reason: 'schema' };
  const events = new Set<string>();
  let eventCount = 0;
  for (const record of value.records) {
    eventCount += record.events.length;
    for (const { eventId } of record.events) events.add(eventId);
  }
  if (tasks.size !== value.records.length || events.size !== eventCount) return { ok: false, reason: 'duplicate' };
  return { ok: true, bytes: measured.bytes + 1, document: value };
}

const collator = new Intl.Collator();

function sortedBy<Row>(rows: readonly Row[], ...keys: readonly ((row: Row) => string)[]): readonly Row[] {
  return rows.toSorted((left, right) => {
    for (const key of keys) {
      const order = collator.compare(key(left), key(right));
      if (order !== 0) return order;
    }
    return 0;
  });
}

const MEMBERS = Object.keys(TASK_LEDGER_RECORD_MEMBERS);

function withOwnMembers(record: TaskLedgerRecord): TaskLedgerRecord {
  const isExact = Object.keys(record).every((name) => MEMBERS.includes(name));
  if (isExact) return record;
  return Object.fromEntries(Object.entries(record).filter(([name]) => MEMBERS.includes(name))) as TaskLedgerRecord;
}

/** A checked ledger with everything in its place. */
export function normalizeTaskLedger(document: TaskLedgerDocument): TaskLedgerDocument {
  const { ledgerRevision, records, workstreams, commitAttributions } = document;
  return {
    schemaVersion: TASK_LEDGER_SCHEMA_VERSION,
    ledgerRevision,
    records: sortedBy(records.map(withOwnMembers), ({ task }) => task.id),
    workstreams: sortedBy(workstreams, ({ id }) => id),
    ...(commitAttributions && {
      commitAttributions: sortedBy(
        commitAttributions,
        ({ sha }) => sha,
        ({ changesetId }) => changesetId,
      ),
    }),
  };
}

/** The same as `canonicalJson2` of the document, with the texts that its entries are known by. */
function textOf({ records, ...envelope }: TaskLedgerDocument): string {
  const [before, after] = canonicalJson2({ ...envelope, records: [] }).split('"records":[]', 2);
  const entries = records.flatMap((record, index) => (index === 0 ? [recordText(record)] : [',', recordText(record)]));
  // One long text is made at once: each copy of it would cost the host a few milliseconds.
  return [`${before}"records":[`, ...entries, `]${after}\n`].join('');
}

export interface ParsedLedger {
  /** In normal form, and frozen. */
  readonly value: TaskLedgerDocument;
  readonly storedVersion: number;
  /** The steps that brought it to the current form, each as "3->4". */
  readonly migrations: readonly string[];
}

/** Of several projects and owners; their size together is limited too. */
const MAX_RECENT_LEDGERS = 8;

const CURRENT = { storedVersion: TASK_LEDGER_SCHEMA_VERSION, migrations: Object.freeze([]) } as const;

/**
 * The ledgers last read or written. Whoever changes one reads it, writes it, and has its text proved on the way to the
 * disk, each time from the same text.
 */
class RecentLedgers {
  /** No map: to find so long a text by its digest takes longer than to compare it with each of a few. */
  #ledgers: readonly { readonly text: string; readonly ledger: ParsedLedger }[] = [];

  get(text: string): ParsedLedger | undefined {
    return this.#ledgers.find((each) => each.text === text)?.ledger;
  }

  add(text: string, ledger: ParsedLedger): void {
    const others = this.#ledgers.slice(0, MAX_RECENT_LEDGERS - 1);
    let length = text.length;
    const kept = others.filter((each) => (length += each.text.length) <= LIMITS.fileBytes);
    this.#ledgers = [{ text, ledger }, ...kept];
  }
}

const recent = new RecentLedgers();

/** The canonical text of a ledger. */
export function serializeTaskLedger(value: unknown): string {
  const inspected = inspectEnvelope(value);
  if (!inspected.ok) {
    throw inspected.reason === 'limit'
      ? new TaskLedgerError('ledger_limit_exceeded', 'Task ledger exceeds its canonical byte ceiling')
      : new TaskLedgerError('ledger_invalid', 'Task ledger is invalid');
  }
  const document = normalizeTaskLedger(inspected.document);
  const text = textOf(document);
  if (document.records.every(soundRecord)) {
    const { records, ...envelope } = document;
    // Nobody may change what the next reader of this text gets.
    const own = JSON.parse(JSON.stringify(envelope)) as typeof envelope;
    recent.add(text, { value: freezeJson({ ...own, records: Object.freeze(records) }), ...CURRENT });
  }
  return text;
}

export function parsedJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new TaskLedgerError('ledger_corrupt', 'Task ledger JSON is corrupt', { cause: error });
  }
}

/** The version that a text declares, whatever else is in it. */
export function declaredLedgerVersion(value: unknown): number | null {
  const version = isRecord(value) ? value['schemaVersion'] : null;
  return Number.isSafeInteger(version) ? (version as number) : null;
}

/** The version of a stored text, or null. A ledger that was read a moment ago is not parsed for it. */
export function storedLedgerVersion(text: string): number | null {
  const known = recent.get(text);
  return known ? known.storedVersion : declaredLedgerVersion(parsedJson(text));
}

/** Takes data that `JSON.parse` made, and freezes it. */
export function checkedLedger(value: unknown): TaskLedgerDocument {
  const inspected = checkParsedJson(() => inspectEnvelope(takeRecords(value)));
  if (inspected.ok) return freezeJson(normalizeTaskLedger(inspected.document));
  throw inspected.reason === 'limit'
    ? new TaskLedgerError('ledger_oversized', 'Task ledger exceeds its byte ceiling')
    : new TaskLedgerError('ledger_invalid', 'Task ledger is invalid');
}

/** Takes a ledger whole, or refuses it for one bad entry. An earlier version is brought to the current form. */
export function parseTaskLedger(text: string): ParsedLedger {
  const known = recent.get(text);
  if (known) return known;
  const stored = parsedJson(text);
  const storedVersion = declaredLedgerVersion(stored);
  if (storedVersion === null) throw new TaskLedgerError('ledger_invalid', 'Task ledger schema version is invalid');
  if (storedVersion > TASK_LEDGER_SCHEMA_VERSION) {
    throw new TaskLedgerError('future_schema', 'Task ledger was written by a newer Vorn version', {
      details: { storedVersion },
    });
  }
  const isCurrent = storedVersion === TASK_LEDGER_SCHEMA_VERSION;
  const { value, steps } = isCurrent
    ? { value: stored, steps: [] }
    : checkParsedJson(() => migrateLedger(stored, storedVersion));
  const parsed = Object.freeze({ value: checkedLedger(value), storedVersion, migrations: Object.freeze(steps) });
  recent.add(text, parsed);
  return parsed;
}

export interface LedgerContentReference {
  readonly taskId: string;
  readonly blobId: string;
  readonly digest: string;
}

/** Every row that names a blob; null for a text that can't be read. */
export function taskLedgerContentReferences(text: string): readonly LedgerContentReference[] | null {
  try {
    return parseTaskLedger(text).value.records.flatMap(({ task, content }) =>
      content.map(({ blobId, digest }) => ({ taskId: task.id, blobId, digest })),
    );
  } catch {
    return null;
  }
}

/** The size of a parsed ledger's canonical text. */
export function ledgerBytes(value: TaskLedgerDocument): number {
  const measured = measureLedger(value);
  return measured.ok ? measured.bytes + 1 : Infinity;
}

/** The same for the bytes of a ledger's file. */
export function readLedgerReferences({ chunks }: { readonly chunks: readonly Uint8Array[] }) {
  return taskLedgerContentReferences(Buffer.concat(chunks).toString());
}
