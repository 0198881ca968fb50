/*
 * Checks the import of an old plugin ledger, from single rules up to whole runs. The two tables at
 * the start call triage helpers directly, the next test sends a mixed ledger through the third
 * importer, and the rest run LegacyLedgerImports on files in temporary folders. Legacy text is
 * built from present-day sample records with the later members taken off. Importers from one start
 * function share the store and the journal on disk but not their memory of refusals, so a second
 * one behaves like a restart of the program.
 */
import { hash } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { ledgerDocument, ledgerRecord, LEDGER_TIME } from '#contracts/shared/ai-tasks/ledger/testing.ts';
import type { TaskLedgerRecord } from '#contracts/shared/ai-tasks/ledger/records.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { testLedgers } from '../testing.ts';
import { importAgentTaskLedgerV3 } from './importers.ts';
import { LegacyLedgerImports } from './runner.ts';
import { attachmentReason, displayNameOf, sanitizeLegacyContextReference } from './triage.ts';

const DIGEST = `sha256:${'a'.repeat(64)}`;

const item = (changed: object = {}) => ({
  source: { kind: 'attachment', reference: 'file:/home/user/notes.txt' },
  revision: null,
  digest: DIGEST,
  bytes: 10,
  tokens: 1,
  ...changed,
});

/**
 * The used sums follow the sample item: two items of 10 bytes and 1 token give usedBytes 20 and
 * usedTokens 2.
 */
function manifest(...items: readonly object[]) {
  const budget = { maxItems: 9, maxBytes: 999, maxTokens: 9, usedBytes: 10 * items.length, usedTokens: items.length };
  return { schemaVersion: 1, attemptId: 'task-attempt', digest: DIGEST, createdAt: LEDGER_TIME, items, budget };
}

/** Of the sixth version, which had no content, session or reviews yet. */
function legacy(...records: readonly (TaskLedgerRecord | object)[]): string {
  const entries = records.map((record) => {
    // The cast lets a broken record such as { secret: 1 } through: the three members come out
    // undefined, and secret stays in the entry.
    const { content: _content, session: _session, reviews: _reviews, ...entry } = record as TaskLedgerRecord;
    return entry;
  });
  return JSON.stringify({ schemaVersion: 6, ledgerRevision: 1, records: entries });
}

/**
 * The state decides the mark: a completed task can be relinked, while a plain ledgerRecord counts
 * as still open and becomes unavailable.
 */
const closed = (id: string, changed: object = {}) => {
  const record = ledgerRecord(id);
  return { ...record, task: { ...record.task, state: 'completed' }, ...changed };
};

// The order of the checks matters: the same truncated item is of unknown shape with one dropped
// member, and incomplete with none. In the last two rows the bare hash after "content:" is
// compared with the prefixed digest.
test.each([
  [item(), 0, 'attachment_path_only'],
  [item({ truncated: true }), 1, 'attachment_shape_unknown'],
  [item({ truncated: true }), 0, 'attachment_incomplete'],
  [item({ originalBytes: 20 }), 0, 'attachment_incomplete'],
  [item({ bytes: 2 ** 40 }), 0, 'attachment_oversized'],
  [item({ revision: `content:${'a'.repeat(64)}` }), 0, 'attachment_path_only'],
  [item({ revision: `content:${'b'.repeat(64)}` }), 0, 'attachment_digest_mismatch'],
] as const)('an attachment must be given again for a reason (%#)', (attachment, dropped, reason) => {
  expect(attachmentReason(attachment, dropped)).toBe(reason);
});

// A drive letter counts as a scheme, so "C:" stays in the cleaned reference but not in the name. A
// path that ends in a separator has no name left.
test.each([
  ['file:src/app/main', 'file:main', 'main'],
  ['/home/user/notes.txt', 'notes.txt', 'notes.txt'],
  ['C:\\Users\\a\\notes.txt', 'C:notes.txt', 'notes.txt'],
  ['/home/user/', '<unnamed>', null],
  ['issue', 'issue', 'issue'],
])('of the path %s only the name stays', (reference, clean, name) => {
  expect([sanitizeLegacyContextReference(reference), displayNameOf(reference)]).toEqual([clean, name]);
});

test('the report tells what the person has to give again, and what was not imported', () => {
  const contexts = [manifest(item(), item({ mystery: 1 }))];
  const open = ledgerRecord('open', { contexts: [manifest(item())] as TaskLedgerRecord['contexts'] });
  // By index: 0 and 1 are imported but marked for their attachments, 2 repeats the id of 0 and is
  // dropped, 3 is imported without a mark, and 4 is no valid record. Hence two are dropped, and
  // the report skips 3.
  const text = legacy(closed('task', { contexts }), open, closed('task'), closed('plain'), { secret: 1 });
  const imported = importAgentTaskLedgerV3(text);
  expect(imported).toMatchObject({ ok: true, dropped: 2, migrations: ['6-salvage'] });
  const report = imported.ok ? imported.relink?.map(({ index, status, reasons }) => [index, status, ...reasons]) : [];
  expect(report).toEqual([
    [0, 'needs_relink', 'attachment_shape_unknown', 'attachment_path_only'],
    [1, 'unavailable', 'attachment_path_only', 'continuation_needs_relink'],
    [2, 'unavailable', 'record_schema_invalid'],
    [4, 'unavailable', 'attachment_shape_unknown', 'continuation_needs_relink', 'record_schema_invalid'],
  ]);
  expect(imported.ok && imported.text).not.toContain('/home/user');
  // A version from the future is refused with its own code; only an invalid schema leads on to the
  // salvage.
  expect(importAgentTaskLedgerV3(JSON.stringify({ ...ledgerDocument([]), schemaVersion: 9 }))).toEqual({
    ok: false,
    code: 'ledger_future_schema',
  });
});

function testImports(text: string) {
  const ledgers = testLedgers();
  const privateData = temporaryFolder();
  const file = path.join(privateData, 'tasks', 'ledger.json');
  mkdirSync(path.dirname(file));
  writeFileSync(file, text);
  const start = (registerImport = (_owner: string, _source: string, _target: string) => true) =>
    new LegacyLedgerImports({ ledgers: ledgers.store, privateData: () => privateData, registerImport });
  return { ...ledgers, file, start };
}

test('a plugin’s old ledger is imported once and stays as it is', async () => {
  const text = legacy(closed('task'));
  const { store, owner, file, folder, start } = testImports(text);
  await start().run(owner);
  expect(store.read(owner).text).toContain('"id":"task"');
  expect(readFileSync(file, 'utf8')).toBe(text);
  // With the ledger gone the store looks as if nothing was ever imported, so only the marker in
  // the journal can stop the second run.
  rmSync(store.place(owner).file);
  await start().run(owner);
  expect(store.read(owner).text).toBeNull();
  expect(await testLedgers(folder).store.storedContentReferences()).toEqual([]);
});

test.each(['{"schemaVersion":7,"ledgerRevision":1,"records":[]}', 'no ledger'])(
  '%s is refused, and never tried again',
  async (text) => {
    const { store, owner, start } = testImports(text);
    // The second round finds a marker for each migration and runs none of them, yet must still end
    // as refused. Before its run a new importer knows nothing of that, so hasOpened starts out
    // true.
    for (let starts = 0; starts < 2; starts += 1) {
      const imports = start();
      expect(imports.hasOpened(owner)).toBe(true);
      await imports.run(owner);
      expect([imports.hasOpened(owner), store.read(owner).text]).toEqual([false, null]);
    }
  },
);

test('an update whose record has another import gets none, until its record is free', async () => {
  const { store, owner, start } = testImports(legacy(closed('task')));
  // A declined registration ends the run before anything is published or journalled. The refusal
  // lives only in this importer's memory, which is why the next one may try again.
  const imports = start(() => false);
  await imports.run(owner);
  expect([imports.hasOpened(owner), store.read(owner).text]).toEqual([false, null]);
  const registered: string[][] = [];
  // The new length that push returns is above zero, so this port accepts. One entry in the list
  // proves that the latest importer took the file at its first try.
  await start((...values) => registered.push(values) > 0).run(owner);
  const { text } = store.read(owner);
  expect(registered).toEqual([[owner, expect.stringMatching(/^sha256:/), `sha256:${hash('sha256', text!)}`]]);
});
