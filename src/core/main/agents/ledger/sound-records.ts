/**
 * A ledger is written whole at every change, and most of it has not changed. So entries that were found sound are
 * frozen and remembered with their text: the next ledger costs what is new in it.
 */
import { checkParsedJson, inspectParsedJson } from '#contracts/shared/ai-tasks/graph.ts';
import { TASK_LEDGER_LIMITS as LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';
import { isTaskLedgerRecord, type TaskLedgerRecord } from '#contracts/shared/ai-tasks/ledger/records.ts';
import { canonicalJson2 } from '#contracts/shared/json/canonical.ts';
import { isRecord } from '#contracts/shared/records/members.ts';

interface SoundRecord {
  readonly text: string;
  /** Of the text, as UTF-8. */
  readonly bytes: number;
  /** The values in it. */
  readonly nodes: number;
}

const sound = new WeakMap<object, SoundRecord>();

/** The last sound entry of each task, by which it is known again in the next text. */
const latest = new Map<string, TaskLedgerRecord>();

/** An entry lies so deep in its ledger. */
const DEPTH = 2;
const BOUNDS = { ...LIMITS.graph, maxDepth: LIMITS.graph.maxDepth - DEPTH };

function remember(record: TaskLedgerRecord, facts: SoundRecord): void {
  const { id } = record.task;
  sound.set(record, facts);
  latest.delete(id);
  latest.set(id, record);
  if (latest.size <= LIMITS.tasks) return;
  const [oldest] = latest.keys();
  latest.delete(oldest!);
}

/** Freezes data that `JSON.parse` made to its last member, and answers what is to be remembered of it. */
function freezeWhole(record: TaskLedgerRecord): Omit<SoundRecord, 'bytes'> {
  let nodes = 0;
  let isSorted = true;
  const freeze = (value: unknown): void => {
    nodes += 1;
    if (typeof value !== 'object' || value === null) return;
    let previous = '';
    for (const [key, member] of Object.entries(value)) {
      isSorted &&= Array.isArray(value) || previous <= key;
      previous = key;
      freeze(member);
    }
    Object.freeze(value);
  };
  freeze(record);
  // A record that was read from a ledger's text has its members in order.
  return { nodes, text: isSorted ? JSON.stringify(record) : canonicalJson2(record) };
}

/** Freezes a ledger, whose known entries are frozen already. */
export function freezeJson<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null || sound.has(value)) return value;
  for (const member of Object.values(value)) freezeJson(member);
  return Object.freeze(value);
}

export function soundRecord(value: unknown): SoundRecord | undefined {
  return typeof value === 'object' && value !== null ? sound.get(value) : undefined;
}

export function isLedgerRecord(value: unknown): value is TaskLedgerRecord {
  return soundRecord(value) !== undefined || isTaskLedgerRecord(value);
}

/** The same entry as before where a task's has not changed. Any other is checked, and remembered when it is sound. */
function taken(value: unknown): unknown {
  const task = isRecord(value) ? value['task'] : null;
  const id = isRecord(task) ? task['id'] : null;
  const known = typeof id === 'string' ? latest.get(id) : undefined;
  if (known && JSON.stringify(value) === sound.get(known)?.text) return known;
  const measured = inspectParsedJson(value, LIMITS.fileBytes, BOUNDS);
  if (!measured.ok || !checkParsedJson(() => isTaskLedgerRecord(value))) return value;
  const record = value as TaskLedgerRecord;
  remember(record, { bytes: measured.bytes, ...freezeWhole(record) });
  return record;
}

/** Recognises the entries of a ledger that `JSON.parse` made. */
export function takeRecords(ledger: unknown): unknown {
  if (!isRecord(ledger) || !Array.isArray(ledger['records'])) return ledger;
  return { ...ledger, records: ledger['records'].map((record) => (soundRecord(record) ? record : taken(record))) };
}

/** An entry that a change of its ledger may hand over, also where it shares data with others. */
export function ownRecord(record: TaskLedgerRecord): TaskLedgerRecord {
  return soundRecord(record) ? record : (taken(JSON.parse(JSON.stringify(record))) as TaskLedgerRecord);
}

export function recordText(record: TaskLedgerRecord): string {
  return soundRecord(record)?.text ?? canonicalJson2(record);
}

export function recordBytes(record: TaskLedgerRecord): number {
  return soundRecord(record)?.bytes ?? Buffer.byteLength(canonicalJson2(record));
}
