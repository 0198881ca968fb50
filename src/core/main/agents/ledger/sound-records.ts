/**
 * A ledger is written whole at every change, and most of it has not changed. So entries that were found sound are
 * frozen and remembered with their text: the next text costs what is new in it.
 */
import { isTaskLedgerRecord, type TaskLedgerRecord } from '#contracts/shared/ai-tasks/ledger/records.ts';
import { canonicalJson2 } from '#contracts/shared/json/canonical.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';

interface RecordText {
  readonly text: string;
  readonly bytes: number;
}

const frozen = new WeakSet<object>();
const sound = new WeakSet<object>();
const texts = new WeakMap<object, RecordText>();

/** Freezes plain data to its last member. What was frozen so before costs nothing. */
export function freezeWhole<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null || frozen.has(value)) return value;
  for (const member of Object.values(value)) freezeWhole(member);
  frozen.add(Object.freeze(value));
  return value;
}

export function isSoundRecord(value: unknown): value is TaskLedgerRecord {
  if (typeof value !== 'object' || value === null) return false;
  if (sound.has(value)) return true;
  if (!isTaskLedgerRecord(value)) return false;
  if (frozen.has(value)) sound.add(value);
  return true;
}

export function recordText(record: TaskLedgerRecord): RecordText {
  const known = texts.get(record);
  if (known) return known;
  const text = canonicalJson2(record);
  const measured = { text, bytes: utf8Length(text) };
  if (frozen.has(record)) texts.set(record, measured);
  return measured;
}
