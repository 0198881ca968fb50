/*
 * Tests the mutation journal by its public methods, and the check of recovery receipts beside it.
 * Some tests keep the journal in memory, where only the order of calls matters. Others use a store
 * in a temporary folder, so that they can damage its file or look at what is left on disk. The
 * helper below starts a change and fails at once when the journal doesn't let it begin.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../../filesystem/testing/temporary-folder.ts';
import { PLUGIN_CONFIG_MUTATION_JOURNAL_LIMITS } from '../limits.ts';
import { isPluginConfigNativeRecoveryIntentReceipt, PLUGIN_CONFIG_STAGE_PREFIX } from '../receipts.ts';
import { PluginConfigMutationJournal, type PluginConfigMutationRecord } from './mutation-journal.ts';
import { createPluginConfigMutationJournalStore } from './store.ts';
import { absentReceiptOf, appliedResultOf, effectOf, subjectOf } from './testing.ts';

/**
 * Stands in for the register of running processes. Rows claimed here carry 'this' and count as
 * alive; a row with another mark, or none, counts as abandoned.
 */
const instances = {
  claim: <Row extends object>(row: Row) => ({ ...row, instance: 'this' }),
  abandoned: <Row extends { readonly instance?: string }>(rows: readonly Row[]) =>
    rows.filter(({ instance }) => instance !== 'this'),
};

function started(journal: PluginConfigMutationJournal, ...subject: Parameters<typeof subjectOf>) {
  const start = journal.begin(subjectOf(...subject));
  if (start.outcome !== 'started') throw new Error(start.outcome);
  return start.record;
}

test('effects are recorded once, in the order of their targets, and only as announced', () => {
  const journal = new PluginConfigMutationJournal({ instances });
  const record = started(journal, 'key', { targetIds: ['one', 'two', 'three'] });
  // The second target is left out on purpose: it gets no receipt, as a target that doesn't change.
  const [one, , three] = record.targetIds.map((id) => absentReceiptOf(record, id));
  // The plan digest need only be a well-formed digest here, and the request's is at hand.
  const planDigest = record.requestDigest;
  expect(() => journal.settle(record, appliedResultOf(record))).toThrow('config mutation has no durable intent');
  // One receipt for three targets is refused, as there must be one place for each target.
  expect(() => journal.markIntent(record, { planDigest, recoveryReceipts: [one!] })).toThrow('intent is invalid');
  journal.markIntent(record, { planDigest, recoveryReceipts: [one!, null, three!] });
  // The place of 'three' is 2, but no effect is recorded yet and place 0 has a receipt that is
  // still awaited.
  expect(() => journal.recordEffect(record, effectOf(three!))).toThrow('out of order');
  journal.recordEffect(record, effectOf(one!));
  // The place of 'one' is 0 while one effect is already recorded, so a second report of it no
  // longer fits.
  expect(() => journal.recordEffect(record, effectOf(one!))).toThrow('does not match intent');
  // The empty place of 'two' is filled with null on the way, which keeps effects and targets at
  // the same index.
  const { effectReceipts } = journal.recordEffect(record, effectOf(three!));
  expect(effectReceipts).toMatchObject([{ targetId: 'one' }, null, { targetId: 'three' }]);
  const recovery = journal.requireRecovery(record);
  // Without a result from the caller, both announced targets need recovery although their effects
  // were recorded. The one without a receipt can't have been touched.
  expect(recovery.result?.targets.map(({ state }) => state)).toEqual([
    'recovery-required',
    'unchanged',
    'recovery-required',
  ]);
  // An applied result leaves no target to recover, so it isn't progress but an end.
  expect(() => journal.noteRecovery(record, appliedResultOf(record))).toThrow('progress is invalid');
  // A late settle changes nothing once recovery is required, and hands back the record as it
  // stands.
  expect(journal.settle(record, appliedResultOf(record))).toBe(recovery);
  expect(journal.discardRecovery(record)).toMatchObject({ state: 'settled', result: { outcome: 'partial' } });
});

test('one installation can’t take the room of the others', () => {
  const limits = { ...PLUGIN_CONFIG_MUTATION_JOURNAL_LIMITS, recordsPerInstallation: 1 };
  const journal = new PluginConfigMutationJournal({ instances, limits });
  started(journal, 'a');
  // The second key would be one more record than the limit of one allows.
  expect(journal.begin(subjectOf('b')).outcome).toBe('capacity');
  // The known key is found before room is looked for, so other requests under it are a conflict
  // and not a matter of capacity.
  expect(journal.begin(subjectOf('a', { requests: [] })).outcome).toBe('conflict');
  started(journal, 'b', { installationId: 'other' });
});

test.each([
  ['no JSON', () => '{'],
  ['a newer version', () => '{"schemaVersion":9,"records":[]}'],
  ['one wrong record', (record: object) => JSON.stringify({ schemaVersion: 1, records: [record, {}] })],
  ['a record twice', (record: object) => JSON.stringify({ schemaVersion: 1, records: [record, record] })],
])('a journal with %s refuses every change and is never written over', (_, damage) => {
  const folder = temporaryFolder();
  const file = path.join(folder, 'plugin-config-mutations.json');
  const open = () =>
    new PluginConfigMutationJournal({ instances, store: createPluginConfigMutationJournalStore(folder) });
  // Writes a valid file first, so that the damaged texts can be built from a real record.
  started(open(), 'key');
  const { records } = JSON.parse(readFileSync(file, 'utf8')) as { records: [PluginConfigMutationRecord] };
  const text = damage(records[0]);
  writeFileSync(file, text);
  const journal = open();
  // The journal opens without throwing, but is unavailable from the start and knows no records.
  expect([journal.isAvailable(), journal.begin(subjectOf('other')), journal.all()]).toEqual([
    false,
    { outcome: 'unavailable' },
    [],
  ]);
  expect(() => journal.recoveryAll()).toThrow('config mutation journal is unavailable');
  // The file is left as it was found, so its records aren't lost to a journal that can't read
  // them.
  expect(readFileSync(file, 'utf8')).toBe(text);
});

test('of the files that an abandoned change names, only staged ones go', () => {
  const folder = temporaryFolder();
  const store = createPluginConfigMutationJournalStore(folder);
  const staged = path.join(folder, PLUGIN_CONFIG_STAGE_PREFIX + 'a'.repeat(32));
  const foreign = path.join(folder, 'settings.toml');
  const journal = new PluginConfigMutationJournal({ instances, store });
  const record = started(journal, 'key');
  // Both files exist and both are noted, so only their names can decide which one is removed.
  for (const file of [staged, foreign]) {
    writeFileSync(file, '');
    journal.noteStaged(record, file);
  }
  journal.abandon(record);
  expect([staged, foreign].map((file) => existsSync(file))).toEqual([false, true]);
});

// The first row changes nothing and shows that the plain receipt passes. Each other row fails
// through its one change alone.
test.each([
  [{}, true],
  [{ primitive: 'exchange' }, false],
  [{ primitive: 'displace-no-replace' }, false],
  [{ slot: { slotRevision: '../../x' } }, false],
  [{ staged: { state: 'absent' } }, false],
  [{ more: 1 }, false],
])('a receipt with %j: %s', (change, passes) => {
  const record = started(new PluginConfigMutationJournal({ instances }), 'key');
  const receipt = { ...absentReceiptOf(record, 'one'), ...change };
  expect(isPluginConfigNativeRecoveryIntentReceipt(receipt)).toBe(passes);
});
