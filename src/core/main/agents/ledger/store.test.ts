/*
 * Runs the ledger store on real folders, with files put there directly or published through it.
 * Several stores on one folder play the part of separate processes: each has its own memory, and
 * they meet only in the files and their leases. The cases cover competing writers, refusals, the
 * upgrade of old ledgers, crashes, news to the windows and the listing of content.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { NEUTRAL_TASK_STORE_OWNER } from '#contracts/plugin-api/agents/tasks/durable-tasks.ts';
import { ledgerRecord, LEDGER_OWNER, LEDGER_PROJECT } from '#contracts/shared/ai-tasks/ledger/testing.ts';
import { crashBeforeEachStep } from '../../filesystem/testing/crash-steps.ts';
import { AGENT_LEDGER_MAX_BYTES } from './limits.ts';
import { ledgerText, testLedgers } from './testing.ts';

const FILE = path.join(LEDGER_OWNER, `${LEDGER_PROJECT}.json`);

/**
 * Writes past the store, without its checks, lease or memory, so that a test can begin with a file
 * the store would refuse to write.
 */
function stored(folder: string, text: string, file = FILE): string {
  const target = path.join(folder, file);
  mkdirSync(path.dirname(target), { recursive: true });
  writeFileSync(target, text);
  return target;
}

/**
 * Picks just the members that version 5 had from a current entry, since its check is made for that
 * form. Revision 3 lets a test see that the upgrade keeps it.
 */
function fifthVersion(): string {
  const { task, events, attempts, contexts, effects, verifications, deliveries, recovery } = ledgerRecord();
  const measured = { measurements: [], metricSummary: null, metricRevision: 0 };
  const record = { task, events, attempts, contexts, effects, verifications, deliveries, recovery, ...measured };
  return JSON.stringify({ schemaVersion: 5, ledgerRevision: 3, records: [record] });
}

test('of two writers that saw the same ledger, the second is refused and can read again', async () => {
  const { folder, store, owner, changes } = testLedgers();
  // Shares the folder but no memory with the first store, so only the file and its lease can order
  // the two.
  const other = testLedgers(folder).store;
  expect(store.read(owner)).toEqual({ text: null, digest: null });
  const first = await store.publish(owner, null, ledgerText(['a']));
  expect(first).toMatchObject({ ok: true });
  // Both name the same digest. The lease lets one go first, and the other then finds a digest that
  // it didn't expect.
  const answers = await Promise.all([
    store.publish(owner, first.digest, ledgerText(['a', 'b'])),
    other.publish(owner, first.digest, ledgerText(['a', 'c'])),
  ]);
  // Either writer may win, so the successful answer is sorted to the front.
  const [won, lost] = answers.toSorted((one, another) => Number(another.ok) - Number(one.ok));
  expect([won, lost]).toEqual([
    { ok: true, digest: store.read(owner).digest },
    { ok: false, code: 'ledger_concurrent_owner', digest: store.read(owner).digest },
  ]);
  expect(changes[0]).toBe(`${owner} ${first.digest}`);
  expect(statSync(path.join(folder, FILE)).mode & 0o777).toBe(0o600);
});

test.each([
  ['damaged', 'not json', 'ledger_schema_invalid'],
  ['of a newer version', '{"schemaVersion":9}', 'ledger_future_schema'],
])('a ledger that is %s is read as it stands and never written over', async (_state, text, code) => {
  const { folder, store, owner } = testLedgers();
  const file = stored(folder, text);
  const { digest } = store.read(owner);
  expect(store.read(owner).text).toBe(text);
  // The digest is the stored one, so the refusal comes from the state of the ledger and not from a
  // competing writer.
  expect(await store.publish(owner, digest, ledgerText())).toMatchObject({ ok: false, code });
  expect(readFileSync(file, 'utf8')).toBe(text);
});

test('a publication is refused for its form, its size or its owner', async () => {
  const { store, owner } = testLedgers();
  const refused = { ok: false, digest: null };
  expect(await store.publish(owner, null, '{}')).toEqual({ ...refused, code: 'ledger_schema_invalid' });
  // One byte too many, as each space takes one. The size is judged before the form, or this text
  // would be refused for its schema.
  const tooLong = ' '.repeat(AGENT_LEDGER_MAX_BYTES + 1);
  expect(await store.publish(owner, null, tooLong)).toEqual({ ...refused, code: 'ledger_limit_exceeded' });
  // `publish` is async, so a bad owner shows as a rejection, while `readProject` below throws at
  // once.
  for (const name of ['../escape', '', 'rollback', '_other']) {
    await expect(store.publish(name, null, ledgerText())).rejects.toThrow('agent_ledger_owner_invalid');
  }
  expect(() => store.readProject(owner, '../a')).toThrow('agent_ledger_project_invalid');
  // Called first under the lease, before anything is compared or written, which is why the ledger
  // is still absent at the end.
  const stale = () => {
    throw new Error('stale');
  };
  await expect(store.publishProject(owner, undefined, null, ledgerText(), stale)).rejects.toThrow('stale');
  expect(store.read(owner).text).toBeNull();
});

test('an older ledger is upgraded at its first read, with its bytes kept aside', () => {
  const { folder, store, owner } = testLedgers();
  const file = stored(folder, fifthVersion());
  const { text } = store.read(owner);
  // The read itself replaces the file, so its answer must already be the upgraded text and not the
  // old bytes.
  expect(text).toBe(readFileSync(file, 'utf8'));
  expect(JSON.parse(text!)).toMatchObject({ schemaVersion: 8, ledgerRevision: 3 });
  const copy = path.join(folder, LEDGER_OWNER, 'rollback', `${LEDGER_PROJECT}.schema-5.json`);
  expect([readFileSync(copy, 'utf8'), statSync(copy).mode & 0o777]).toEqual([fifthVersion(), 0o400]);
});

test('a crash during an upgrade or a publication leaves a ledger that reads whole', async () => {
  await crashBeforeEachStep({
    prepare(folder) {
      stored(folder, fifthVersion());
      return folder;
    },
    async operate(folder) {
      const { store, owner } = testLedgers(folder);
      await store.publish(owner, store.read(owner).digest, ledgerText(['task', 'second']));
    },
    verify(folder, crashed) {
      const { store, owner } = testLedgers(folder);
      const { records } = JSON.parse(store.read(owner).text!) as { records: readonly unknown[] };
      // After a crash there may be only the one upgraded entry, or both if the publication had
      // already landed.
      expect(records.length).toBeGreaterThanOrEqual(crashed ? 1 : 2);
      // The read above must come first: where the crash came before the upgrade, it is that read
      // which makes the copy.
      expect(readdirSync(path.join(folder, LEDGER_OWNER, 'rollback'))).toContain(`${LEDGER_PROJECT}.schema-5.json`);
    },
  });
});

test('windows hear once of what another process wrote, and once of what their own did', async () => {
  const { folder, store, owner, changes } = testLedgers();
  onTestFinished(store.watchForeign());
  // Makes the store remember that there was no ledger. Without this, the read after the foreign
  // write could be its first and take that digest as known, and the windows would never be told.
  store.read(owner);
  const other = testLedgers(folder).store;
  const first = await other.publish(owner, null, ledgerText(['a']));
  // The host's own work may see the change before its windows have heard of it.
  expect(store.read(owner).digest).toBe(first.digest);
  await vi.waitFor(() => expect(changes).toEqual([`${owner} ${first.digest}`]), 10_000);
  // A ledger of another project, which must not appear among the changes.
  await other.publishProject(owner, 'another', null, ledgerText(['a']));
  const second = await store.publish(owner, first.digest, ledgerText(['a', 'b']));
  // True means that the ledger could be read, not that anybody was told: the store knows this
  // digest from its own write.
  expect(store.announceForeign(owner, LEDGER_PROJECT)).toBe(true);
  // Longer than the 50 ms in which foreign changes settle, so a repeated message would have time
  // to arrive.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(changes).toEqual([`${owner} ${first.digest}`, `${owner} ${second.digest}`]);
});

test('the content of all projects is listed, and one unreadable ledger shows as such', async () => {
  const { folder, store, owner } = testLedgers();
  await store.publishProject(owner, 'one', null, ledgerText());
  await store.publish(NEUTRAL_TASK_STORE_OWNER, null, '{"schemaVersion":1,"entries":[]}');
  // A file directly in the ledgers' directory is listed under its own name as owner, without a
  // project.
  stored(folder, ledgerText(), 'legacy.json');
  stored(folder, 'damaged', path.join(owner, 'two.json'));
  stored(folder, 'a copy', path.join(owner, 'rollback', 'two.schema-5.json'));
  const found = await store.storedContentReferences();
  // Null marks a ledger that can't be read, while an empty list is one that names no content. The
  // copy under `rollback` and the windows' own tasks are not listed. Sorting puts the entry
  // without a project first.
  expect(found.toSorted((a, b) => (a.project ?? '').localeCompare(b.project ?? ''))).toEqual([
    { owner: 'legacy', project: null, references: [] },
    { owner, project: 'one', references: [] },
    { owner, project: 'two', references: null },
  ]);
  expect(existsSync(path.join(folder, NEUTRAL_TASK_STORE_OWNER, `${LEDGER_PROJECT}.json`))).toBe(true);
  // Root can read a folder whatever its mode, so the case would prove nothing there. For others, a
  // closed folder must fail the whole listing instead of being left out.
  if (process.getuid?.() !== 0) {
    chmodSync(path.join(folder, owner), 0);
    await expect(store.storedContentReferences()).rejects.toThrow();
    chmodSync(path.join(folder, owner), 0o700);
  }
});
