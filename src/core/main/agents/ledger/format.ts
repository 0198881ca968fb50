/** The text of a task ledger: how it is read, checked, put in order and written. */
import { inspectAiTaskGraph } from '#contracts/shared/ai-tasks/graph.ts';
import { TASK_LEDGER_LIMITS as LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';
import {
  TASK_LEDGER_RECORD_MEMBERS,
  TASK_LEDGER_SCHEMA_VERSION,
  type TaskLedgerDocument,
  type TaskLedgerRecord,
} from '#contracts/shared/ai-tasks/ledger/records.ts';
import { areCommitAttributions, validateAgentWorkstreams } from '#contracts/shared/ai-tasks/ledger/workstreams.ts';
import { canonicalJson2 } from '#contracts/shared/json/canonical.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { listOf, oneOf, optional, shape, wholeNumber } from '#contracts/shared/records/shapes.ts';
import { TaskLedgerError } from './errors.ts';
import { migrateLedger } from './migration.ts';
import { freezeWhole, isSoundRecord, recordText } from './sound-records.ts';

type EnvelopeFault = 'limit' | 'graph' | 'schema' | 'duplicate';
export type EnvelopeInspection =
  | { readonly ok: true; readonly bytes: number; readonly document: TaskLedgerDocument }
  | { readonly ok: false; readonly reason: EnvelopeFault };

const isEnvelope = shape({
  schemaVersion: oneOf(TASK_LEDGER_SCHEMA_VERSION),
  ledgerRevision: wholeNumber(),
  records: listOf(isSoundRecord, 0, LIMITS.tasks),
  workstreams: validateAgentWorkstreams,
  commitAttributions: optional(areCommitAttributions),
});

/** Checks a ledger in its current form. Its size counts the line feed that ends its text. */
export function inspectEnvelope(value: unknown): EnvelopeInspection {
  const measured = inspectAiTaskGraph(value, LIMITS.fileBytes - 1, LIMITS.graph);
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
  const members = Object.entries({ ...envelope, records: null })
    .toSorted(([left], [right]) => (left < right ? -1 : 1))
    .map(([name, value]) => {
      const text =
        name === 'records' ? `[${records.map((each) => recordText(each).text).join()}]` : canonicalJson2(value);
      return `"${name}":${text}`;
    });
  return `{${members.join()}}\n`;
}

export interface ParsedLedger {
  /** In normal form, and frozen. */
  readonly value: TaskLedgerDocument;
  readonly storedVersion: number;
  /** The steps that brought it to the current form, each as "3->4". */
  readonly migrations: readonly string[];
}

/**
 * The ledgers last read or written. Whoever changes one reads it, writes it, and has its text proved on the way to the
 * disk, each time from the same text.
 */
class RecentLedgers {
  readonly #ledgers = new Map<string, ParsedLedger>();
  #length = 0;

  get(text: string): ParsedLedger | undefined {
    const known = this.#ledgers.get(text);
    if (known) this.#keep(text, known);
    return known;
  }

  add(text: string, ledger: ParsedLedger): void {
    this.#keep(text, ledger);
    for (const oldest of this.#ledgers.keys()) {
      if (this.#length <= LIMITS.fileBytes || this.#ledgers.size === 1) return;
      this.#drop(oldest);
    }
  }

  #keep(text: string, ledger: ParsedLedger): void {
    this.#drop(text);
    this.#ledgers.set(text, ledger);
    this.#length += text.length;
  }

  #drop(text: string): void {
    if (this.#ledgers.delete(text)) this.#length -= text.length;
  }
}

const recent = new RecentLedgers();

/** The canonical text of a ledger. */
export function serializeTaskLedger(value: unknown): string {
  const tooLarge = (): Error =>
    new TaskLedgerError('ledger_limit_exceeded', 'Task ledger exceeds its canonical byte ceiling');
  const inspected = inspectEnvelope(value);
  if (!inspected.ok) {
    throw inspected.reason === 'limit' ? tooLarge() : new TaskLedgerError('ledger_invalid', 'Task ledger is invalid');
  }
  const text = textOf(normalizeTaskLedger(inspected.document));
  if (inspected.bytes > LIMITS.fileBytes || utf8Length(text) > LIMITS.fileBytes) throw tooLarge();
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

export function checkedLedger(value: unknown): TaskLedgerDocument {
  const inspected = inspectEnvelope(value);
  if (inspected.ok) return freezeWhole(normalizeTaskLedger(inspected.document));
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
  const { value, steps } = isCurrent ? { value: stored, steps: [] } : migrateLedger(stored, storedVersion);
  // Frozen before they are checked, the entries are remembered as sound.
  const parsed = Object.freeze({
    value: checkedLedger(freezeWhole(value)),
    storedVersion,
    migrations: Object.freeze(steps),
  });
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
