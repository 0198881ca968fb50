/*
 * Checks how a ledger's text is written, read back, refused, upgraded and salvaged. Older ledgers
 * are made by taking a current record and removing the members that came later, so no stored
 * samples are needed. Those texts then run through parsing or salvage, and the results are
 * compared with current records or with the error codes used inside and outside the host.
 */
import { expect, test } from 'vitest';
import { TASK_LEDGER_LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';
import type { TaskLedgerRecord } from '#contracts/shared/ai-tasks/ledger/records.ts';
import { ledgerContent, ledgerDocument, ledgerRecord, LEDGER_TIME } from '#contracts/shared/ai-tasks/ledger/testing.ts';
import { canonicalJson2 } from '#contracts/shared/json/canonical.ts';
import { codeOf } from './errors.ts';
import { parseTaskLedger, serializeTaskLedger, taskLedgerContentReferences } from './format.ts';
import { salvageTaskLedger, upgradeStoredTaskLedger } from './upgrade.ts';

/**
 * The tests spread this and replace what they need. A copy that keeps `event-1` clashes with any
 * other such copy in the same ledger, because event ids must be unique across its records.
 */
const EVENT = {
  schemaVersion: 1,
  eventId: 'event-1',
  taskId: 'task',
  attemptId: null,
  generation: 1,
  type: 'task.created',
  observedAt: LEDGER_TIME,
  correlationId: null,
  payload: { id: 'task' },
} as const;

type Loose = Record<string, unknown>;

/** What an entry did not have in an earlier version. */
const ADDED: Readonly<Record<number, readonly string[]>> = {
  2: ['recovery'],
  5: ['measurements', 'metricSummary', 'metricRevision'],
  6: ['actionState', 'actionReports'],
  7: ['content'],
  8: ['session', 'reviews'],
};
const ADDED_TO_TASK: Readonly<Record<number, readonly string[]>> = {
  4: ['presentation'],
  5: ['origin', 'associations'],
};

function without(record: object, members: readonly string[]): Loose {
  return Object.fromEntries(Object.entries(record).filter(([name]) => !members.includes(name)));
}

/**
 * The keys are the versions that brought the members in. For version 6 the entries of 7 and 8
 * count as later, so `content`, `session` and `reviews` are removed while `actionState` stays.
 */
const later = (added: typeof ADDED, version: number): string[] =>
  Object.entries(added).flatMap(([since, members]) => (Number(since) > version ? members : []));

function olderLedger(version: number, records: readonly TaskLedgerRecord[]): Loose {
  const entries = records.map((record) => ({
    ...without(record, later(ADDED, version)),
    task: without(record.task, later(ADDED_TO_TASK, version)),
  }));
  // Version 0 has another envelope: bare tasks without entries around them, and the counter is
  // called `revision`.
  if (version === 0) return { schemaVersion: 0, revision: 7, tasks: entries.map(({ task }) => task) };
  return { schemaVersion: version, ledgerRevision: 7, records: entries };
}

function failure(work: () => unknown): Error & { code?: string } {
  try {
    work();
  } catch (error) {
    return error as Error;
  }
  // This stands after the `try`, since inside it the `catch` would hand this error back as the
  // expected failure.
  throw new Error('It did not fail');
}

test.each([0, 1, 2, 3, 4, 5, 6, 7])('a ledger of version %i is brought to the current form', (version) => {
  const text = JSON.stringify(olderLedger(version, [ledgerRecord('b'), ledgerRecord('a')]));
  const { value, migrations, storedVersion } = parseTaskLedger(text);
  // One step for each version in between: a ledger of version 5 takes three, the first being
  // `5->6`.
  expect({ storedVersion, steps: migrations.length, first: migrations[0] }).toEqual({
    storedVersion: version,
    steps: 8 - version,
    first: `${version}->${version + 1}`,
  });
  expect(value.ledgerRevision).toBe(7);
  // The records went in as b, a; parsing also puts them in order by task id.
  expect(value.records.map(({ task }) => task.id)).toEqual(['a', 'b']);
  expect(value.records[0]).toMatchObject({ content: [], reviews: [], session: null, actionReports: [] });
  // Tasks before version 4 were stored without a presentation, so the migration has to supply an
  // empty one.
  if (version < 4)
    expect(value.records[0]!.task.presentation).toEqual({ title: null, source: null, updatedAt: LEDGER_TIME });
  const upgraded = upgradeStoredTaskLedger(text);
  expect(upgraded).toMatchObject({ ok: true, text: serializeTaskLedger(value) });
});

test('the text is canonical, ends in one line feed, and reads back to itself', () => {
  const text = serializeTaskLedger(ledgerDocument([ledgerRecord('b'), ledgerRecord('a')]));
  expect(text).toBe(`${canonicalJson2(ledgerDocument([ledgerRecord('a'), ledgerRecord('b')]))}\n`);
  expect(serializeTaskLedger(parseTaskLedger(text).value)).toBe(text);
  // A text that already declares the current version gives null here, even though it has no
  // records.
  expect(upgradeStoredTaskLedger('{"schemaVersion":8}')).toBeNull();
});

test.each([
  ['not json', 'ledger_corrupt', 'ledger_schema_invalid'],
  ['{"schemaVersion":"8"}', 'ledger_invalid', 'ledger_schema_invalid'],
  ['{"schemaVersion":9}', 'future_schema', 'ledger_future_schema'],
  [
    JSON.stringify(olderLedger(4, [ledgerRecord('a'), { task: {} } as TaskLedgerRecord])),
    'ledger_migration_failed',
    'ledger_schema_invalid',
  ],
  [JSON.stringify(ledgerDocument([ledgerRecord('a'), ledgerRecord('a')])), 'ledger_invalid', 'ledger_schema_invalid'],
  [`"${'x'.repeat(10)}"`, 'ledger_invalid', 'ledger_schema_invalid'],
])('a bad text is refused: %.40s', (text, code, outward) => {
  // `codeOf` passes on few codes by name; corrupt, invalid and failed migrations all become
  // `ledger_schema_invalid`.
  const error = failure(() => parseTaskLedger(text));
  expect([error.code, codeOf(error)]).toEqual([code, outward]);
  expect(taskLedgerContentReferences(text)).toBeNull();
});

test('a ledger may be exactly as large as its ceiling', () => {
  const event = (index: number, units: number) => ({
    ...EVENT,
    eventId: `padding-${index}`,
    attemptId: 'task-attempt',
    type: 'runtime.event' as const,
    payload: { text: 'x'.repeat(units) },
  });
  // These take 16,560,000 bytes of padding and must stay below the ceiling, because `repeat`
  // throws on a negative count. The event with index 69 fills what is left.
  const many = Array.from({ length: 69 }, (_, index) => event(index, 240_000));
  const padded = (units: number) => ledgerDocument([ledgerRecord('task', { events: [...many, event(69, units)] })]);
  // Each x is one byte in the text, so the bytes still free with an empty padding are also the
  // number of units to add.
  const room = TASK_LEDGER_LIMITS.fileBytes - Buffer.byteLength(serializeTaskLedger(padded(0)));
  const exact = serializeTaskLedger(padded(room));
  expect(Buffer.byteLength(exact)).toBe(TASK_LEDGER_LIMITS.fileBytes);
  expect(parseTaskLedger(exact).storedVersion).toBe(8);
  // The ceiling includes the final line feed, so a single further byte is refused.
  expect(failure(() => serializeTaskLedger(padded(room + 1))).code).toBe('ledger_limit_exceeded');
});

test('salvage keeps the first of entries that clash, and drops the unsound', () => {
  const event = (taskId: string) => ({ ...EVENT, taskId, payload: { id: taskId } });
  const records = [
    ledgerRecord('a', { events: [event('a')] }),
    ledgerRecord('a'),
    ledgerRecord('b', { events: [event('b')] }),
    { task: 'nonsense' },
    ledgerRecord('c'),
  ];
  const stored = { ...ledgerDocument([]), records };
  const { value, dropped } = salvageTaskLedger(JSON.stringify(stored));
  // Three go: the second a repeats a task id, b repeats the event id `event-1` of the first a, and
  // the string is no record.
  expect([value.records.map(({ task }) => task.id), dropped]).toEqual([['a', 'c'], 3]);
  const sixth = { ...olderLedger(6, [ledgerRecord('a')]) };
  // The version 6 text has no `workstreams` member, so salvage fills in an empty list. Version 5
  // is refused outright.
  expect(salvageTaskLedger(JSON.stringify(sixth)).value.workstreams).toEqual([]);
  expect(failure(() => salvageTaskLedger(JSON.stringify(olderLedger(5, [])))).message).toBe(
    'Task ledger envelope is invalid',
  );
});

test('every row that names a blob is listed', () => {
  const records = [ledgerRecord('a', { content: [ledgerContent('1'), ledgerContent('2')] }), ledgerRecord('b')];
  const rows = taskLedgerContentReferences(serializeTaskLedger(ledgerDocument(records)));
  expect(rows?.map(({ taskId, blobId }) => `${taskId} ${blobId.slice(0, 6)}`)).toEqual(['a blob-1', 'a blob-2']);
  // An empty list means a readable ledger without blobs; null is kept for a text that can't be
  // read.
  expect(taskLedgerContentReferences(serializeTaskLedger(ledgerDocument([])))).toEqual([]);
});
