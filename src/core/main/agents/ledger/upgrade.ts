/** The text of an earlier version as the current one has it, and what can be saved of a text with bad entries. */
import { TASK_LEDGER_LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';
import { TASK_LEDGER_SCHEMA_VERSION, type TaskLedgerDocument } from '#contracts/shared/ai-tasks/ledger/records.ts';
import { areCommitAttributions } from '#contracts/shared/ai-tasks/ledger/workstreams.ts';
import { hasOnlyKeys, isRecord, isWholeNumber } from '#contracts/shared/records/members.ts';
import { codeOf, TaskLedgerError, type LedgerRefusalCode } from './errors.ts';
import {
  checkedLedger,
  declaredLedgerVersion,
  parsedJson,
  parseTaskLedger,
  serializeTaskLedger,
  storedLedgerVersion,
} from './format.ts';
import { isLegacyRecord } from './legacy-schemas.ts';
import { migrateLedger } from './migration.ts';
import { isLedgerRecord } from './sound-records.ts';

export type LedgerUpgrade =
  | { readonly ok: true; readonly text: string; readonly storedVersion: number; readonly migrations: readonly string[] }
  | { readonly ok: false; readonly code: LedgerRefusalCode };

/** Null for a text of the current version. An upgrade never drops anything. */
export function upgradeStoredTaskLedger(text: string): LedgerUpgrade | null {
  // `storedLedgerVersion` stands inside the `try` too, so whatever it, the parse or the
  // serializing throws comes back as a refusal with a code instead of reaching the caller.
  try {
    if (storedLedgerVersion(text) === TASK_LEDGER_SCHEMA_VERSION) return null;
    const { value, storedVersion, migrations } = parseTaskLedger(text);
    return Object.freeze({ ok: true, text: serializeTaskLedger(value), storedVersion, migrations });
  } catch (error) {
    return Object.freeze({ ok: false, code: codeOf(error) });
  }
}

/** The oldest version whose entries can be saved one by one. */
const OLDEST_SALVAGED = 6;
/**
 * With `CURRENT_MEMBERS`, the two shapes of envelope that `isSalvageable` tells apart.
 */
const OLDER_MEMBERS = ['schemaVersion', 'ledgerRevision', 'records'];
const CURRENT_MEMBERS = [...OLDER_MEMBERS, 'workstreams'];

/**
 * The records stay `unknown` because the envelope is judged apart from its entries: one bad entry
 * must not make the whole ledger unsalvageable.
 */
interface SalvageableEnvelope {
  readonly schemaVersion: number;
  readonly ledgerRevision: number;
  readonly records: readonly unknown[];
  readonly workstreams?: unknown;
  readonly commitAttributions?: unknown;
}

function isSalvageable(value: unknown): value is SalvageableEnvelope {
  if (!isRecord(value)) return false;
  const { schemaVersion, ledgerRevision, records, commitAttributions } = value;
  // The presence of `workstreams` picks the list, not the version. The comparison with
  // `CURRENT_MEMBERS` below is by identity, so `commitAttributions` is let in just beside
  // `workstreams`; in an envelope without them it counts as a foreign key and the ledger is
  // refused.
  const required = 'workstreams' in value ? CURRENT_MEMBERS : OLDER_MEMBERS;
  return (
    required.every((name) => Object.hasOwn(value, name)) &&
    hasOnlyKeys(value, required === CURRENT_MEMBERS ? [...required, 'commitAttributions'] : required) &&
    (commitAttributions === undefined || areCommitAttributions(commitAttributions)) &&
    isWholeNumber(schemaVersion, OLDEST_SALVAGED, TASK_LEDGER_SCHEMA_VERSION) &&
    isWholeNumber(ledgerRevision) &&
    Array.isArray(records)
  );
}

/** One entry in its current form, or nothing that could be taken. */
function lifted(record: unknown, schemaVersion: number): unknown {
  // Handed back unchecked, since the loop in `salvageTaskLedger` puts every result through
  // `isLedgerRecord`.
  if (schemaVersion === TASK_LEDGER_SCHEMA_VERSION) return record;
  if (!isLegacyRecord(record, schemaVersion)) return null;
  // `migrateLedger` takes whole ledgers, so the record travels alone in an envelope of its own.
  // The revision 0 is a filler that goes no further: the result's first record is all that is
  // read, and the real revision is put in at the end of the salvage.
  const { value } = migrateLedger({ schemaVersion, ledgerRevision: 0, records: [record] }, schemaVersion);
  return (value as { readonly records: readonly unknown[] }).records[0];
}

export interface SalvagedLedger {
  readonly value: TaskLedgerDocument;
  readonly dropped: number;
  readonly storedVersion: number;
}

/** Keeps the sound entries of a ledger that can't be taken whole. The first of two that clash stays. */
export function salvageTaskLedger(text: string): SalvagedLedger {
  const stored = parsedJson(text);
  if (!isSalvageable(stored)) throw new TaskLedgerError('ledger_invalid', 'Task ledger envelope is invalid');
  const { schemaVersion, ledgerRevision, records, workstreams = [], commitAttributions } = stored;
  // Counted before anything is dropped, so a ledger above the ceiling is refused even if its sound
  // entries alone would fit.
  if (records.length > TASK_LEDGER_LIMITS.tasks) {
    throw new TaskLedgerError('ledger_task_limit_exceeded', 'Task ledger holds more tasks than its ceiling');
  }
  const kept = [];
  const tasks = new Set<string>();
  const events = new Set<string>();
  for (const each of records) {
    const record = lifted(each, schemaVersion);
    if (!isLedgerRecord(record) || tasks.has(record.task.id)) continue;
    // A smaller set means that the record repeats an event id within itself. With events a and b
    // already kept, a record with b and c is dropped whole.
    const own = new Set(record.events.map(({ eventId }) => eventId));
    if (own.size !== record.events.length || !own.isDisjointFrom(events)) continue;
    // Ids are noted just for records that stay. A dropped record reserves nothing, so its task id
    // and events can still be used by a later one.
    kept.push(record);
    tasks.add(record.task.id);
    for (const event of own) events.add(event);
  }
  // The entries passed one by one, but the document is checked again as a whole. Nothing above has
  // looked into `workstreams`, and they aren't salvaged piece by piece; for an older version an
  // empty list takes their place.
  const value = checkedLedger({
    schemaVersion: TASK_LEDGER_SCHEMA_VERSION,
    ledgerRevision,
    records: kept,
    workstreams: schemaVersion === TASK_LEDGER_SCHEMA_VERSION ? workstreams : [],
    ...(commitAttributions === undefined ? {} : { commitAttributions }),
  });
  // Five records of which one is unsound and one repeats a task id give `dropped` 2.
  return {
    value,
    dropped: records.length - kept.length,
    storedVersion: declaredLedgerVersion(stored) ?? schemaVersion,
  };
}
