/*
 * Runs whole storage hosts on temporary profiles and checks what a plugin or a restarted host then
 * sees. Most tests stage a note, a setting and a secret together and compare three flags, which
 * must all be false or all true. Crashes are played by stopping a commit at a step or at its
 * commit point, and then starting a second host on the same profile and letting it recover. Other
 * tests cover refused commits, paths that lead out of the namespace, a second instance, damaged
 * journals and the ways in which a transaction ends.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PLUGIN_STORAGE_TX_LIMITS as LIMITS } from '#contracts/plugin-api/storage/transactions.ts';
import { runRandomSteps } from '#core/shared/testing/random-steps.ts';
import { holdCrossProcessFilesSync } from '../../../filesystem/durable/file-lease.ts';
import { crashBeforeEachStep } from '../../../filesystem/testing/crash-steps.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { MAX_SECRET_ENTRIES } from '../../../settings/secrets/limits.ts';
import { stateKey } from '../../../workspace/store/state-directory.ts';
import { actorOf, PROJECT, startStorage, type TestStorage } from '../testing.ts';

// The tests provoke failures on purpose, and what these log would drown the output.
beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

function put(file: string, text: string): void {
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, text);
}

/** A note, a setting and a secret. */
function stageAll({ effects, secrets, actor, begin }: TestStorage): string {
  const txId = begin();
  effects.write(actor, txId, 'days/note', 'new');
  effects.setSetting(actor, txId, 'colour', 'blue');
  secrets.staging.apply(actor, txId, { slotId: 'token', selector: {}, expected: 'absent', value: { text: 'sesame' } });
  return txId;
}

/**
 * Whether the note, the setting and the secret of `stageAll` are stored, in that order.
 */
function published({ root, config, store }: TestStorage): boolean[] {
  return [
    existsSync(path.join(root, 'days/note')),
    'colour' in config(),
    store.get('notes:token', 'machine') === 'sesame',
  ];
}

/**
 * The callback is told once the transaction is owed in full, so a throw from it leaves a commit
 * that a later recovery has to finish.
 */
function crashAtCommitPoint(host: TestStorage, txId: string): void {
  host.transactions.onCommitPoint = () => {
    throw new Error('died');
  };
  expect(() => host.effects.commit(host.actor, txId)).toThrow('died');
}

test('after a crash before any step of a commit, the next start shows all of it or none', async () => {
  const outcomes = new Set<string>();
  await crashBeforeEachStep({
    prepare(profile) {
      const host = startStorage(profile);
      return { profile, host, txId: stageAll(host) };
    },
    operate: ({ host, txId }) => host.effects.commit(host.actor, txId),
    verify({ profile }) {
      const next = startStorage(profile);
      next.transactions.recoverAll();
      outcomes.add(published(next).join());
      expect(next.reports).toEqual([]);
      // Seen from another project the note and the setting are absent, as both belong to the first
      // project. The secret is cut off by the slice because it lies in the machine store, which
      // the projects share.
      expect(published(startStorage(profile, 'project', path.resolve('/other'))).slice(0, 2)).toEqual([false, false]);
    },
  });
  // A set keeps the order of first sight: the early crashes show nothing, later ones everything. A
  // half-published commit would add a third entry, such as 'true,false,false'.
  expect([...outcomes]).toEqual(['false,false,false', 'true,true,true']);
});

test('random steps and crashes agree with a naive model', async () => {
  const paths = ['a', 'b', 'dir/a', 'dir/deep/b'];
  await runRandomSteps({
    stepsPerRun: 120,
    start() {
      const profile = temporaryFolder();
      const host = startStorage(profile);
      // `stored` models what is committed, and `seen` what the open transaction must read over it.
      return { profile, host, txId: host.begin(), stored: new Map<string, string>(), seen: new Map<string, string>() };
    },
    steps: {
      write({ host, txId, seen }, random) {
        // The empty text must stay distinct from an absent file, and the second one must come back
        // with its byte order mark and its multi-byte characters.
        const [file, text] = [random.pick(paths), random.pick(['', '\ufeffя😀', 'text'])];
        host.effects.write(host.actor, txId, file, text);
        seen.set(file, text);
      },
      remove({ host, txId, seen }, random) {
        const file = random.pick(paths);
        // `Map.delete` tells whether the key was there, which is just what `remove` has to answer.
        expect(host.effects.remove(host.actor, txId, file)).toBe(seen.delete(file));
      },
      end(world, random) {
        const { host, txId, seen } = world;
        const end = random.pick(['commit', 'abort', 'crash before', 'crash after']);
        // Makes sure that something is staged. An empty commit returns before it publishes, so
        // 'crash after' would never reach its commit point.
        host.effects.write(host.actor, txId, 'a', end);
        seen.set('a', end);
        if (end === 'commit') host.effects.commit(host.actor, txId);
        if (end === 'abort') host.effects.abort(host.actor, txId);
        if (end === 'crash after') crashAtCommitPoint(host, txId);
        // A crash after the commit point counts as a commit, since the recovery on the next line
        // must roll it forward.
        if (end === 'commit' || end === 'crash after') world.stored = seen;
        if (end.startsWith('crash')) (world.host = startStorage(world.profile)).transactions.recoverAll();
        // The model is copied, so that steps of the new transaction do not change what counts as
        // committed.
        Object.assign(world, { txId: world.host.begin(), seen: new Map(world.stored) });
        return end;
      },
    },
    check({ host: { effects, actor }, txId, seen }) {
      expect(paths.map((file) => effects.read(actor, txId, file))).toEqual(paths.map((file) => seen.get(file) ?? null));
      // Only files are compared. The model knows no directories, and one may stay listed after its
      // last file is removed.
      const files = effects.list(actor, txId, '.').filter(({ kind }) => kind === 'file');
      expect(files.map(({ name }) => name)).toEqual(['a', 'b'].filter((name) => seen.has(name)));
    },
  });
});

type Spoil = (host: TestStorage, txId: string) => unknown;
const writing =
  (text: string, ...files: string[]): Spoil =>
  ({ effects, actor }, txId) => {
    for (const file of files) effects.write(actor, txId, file, text);
  };
const many = (count: number) => Array.from({ length: count }, (_, index) => `n${index}`);
/**
 * Exactly as many entries as the store may hold, so that the one staged secret is too many.
 */
const fullStore = JSON.stringify(Object.fromEntries(many(MAX_SECRET_ENTRIES).map((key) => [key, 'x'])));

// In the first case `A` counts as the ancestor of `a/b` although the case of the letter differs.
// In the second, JSON writes each control character as six, so eight files of 250,000 bytes grow
// from 2,000,000 to 12,000,000. The last case puts a full store in place after the secret was
// staged, and must fail for its size rather than as a conflict.
test.each<[string, RegExp, Spoil]>([
  ['a file is the ancestor of another', /not a directory/, writing('', 'A', 'a/b')],
  ['its journal could not be read again', /storage_quota_exceeded/, writing('\u0001'.repeat(250_000), ...many(8))],
  ['the files changed', /revision_conflict/, ({ root }) => put(path.join(root, 'other'), '')],
  ['a secret changed', /revision_conflict/, ({ store }) => store.set('notes:free', 'x')],
  ['the settings are damaged', /settings/, ({ settingsFile }) => put(settingsFile, '{')],
  ['the secrets are damaged', /not JSON/, ({ machineFile }) => put(machineFile, '{')],
  ['the secrets store is full', /4.?096/, ({ machineFile }) => put(machineFile, fullStore)],
])('a commit is refused before its commit point when %s', async (_name, refusal, spoil) => {
  const host = startStorage(temporaryFolder());
  const txId = stageAll(host);
  await spoil(host, txId);
  expect(() => host.effects.commit(host.actor, txId)).toThrow(refusal);
  // Beyond the three flags: no journal directory was made, and the refused transaction is no
  // longer open.
  expect([...published(host), existsSync(host.journals), host.transactions.count('notes')]).toEqual([
    false,
    false,
    false,
    false,
    0,
  ]);
});

test('no path leaves the namespace', () => {
  const { effects, actor, root, begin } = startStorage(temporaryFolder());
  const outside = temporaryFolder();
  mkdirSync(root, { recursive: true });
  symlinkSync(outside, path.join(root, 'link'));
  const txId = begin();
  // The last name has 128 characters, but takes 256 bytes in UTF-8.
  for (const file of ['../x', '/x', 'a//b', 'a\\b', '.', 'я'.repeat(128)]) {
    expect(() => effects.write(actor, txId, file, '')).toThrow('not a storage path');
  }
  expect(() => effects.list(actor, txId, 'link')).toThrow('leaves the private namespace');
  // Staging touches no disk, so this write passes and the link is only noticed at the commit. The
  // listing above reads the disk and is refused at once.
  effects.write(actor, txId, 'link/x', '');
  expect(() => effects.commit(actor, txId)).toThrow('leaves the private namespace');
  expect(readdirSync(outside)).toEqual([]);
});

test('what another instance holds is left alone, and what it owed is never written over', () => {
  const profile = temporaryFolder();
  const [dying, other] = [startStorage(profile, 'machine'), startStorage(profile, 'machine', path.resolve('/other'))];
  // Two transactions on one revision, because the first commit below is refused and ends its
  // transaction with that.
  const [early, late] = [other.begin(), other.begin()];
  other.effects.write(other.actor, late, 'days/note', 'late');
  // From here on a journal is owed, and the note is not yet in its place.
  crashAtCommitPoint(dying, stageAll(dying));

  // Stands for an instance that still works on the namespace. While it holds the lease, recovery
  // rolls nothing forward and a commit is busy.
  const lease = holdCrossProcessFilesSync([dying.root]);
  expect(other.transactions.recoverAll()).toBe(0);
  expect(() => other.effects.commit(other.actor, early)).toThrow('storage_transaction_busy');
  lease.release();
  // What was owed is published first, which changes the files under `late`. Its note must not
  // replace the one of the commit that came before, so it gets a conflict.
  expect(() => other.effects.commit(other.actor, late)).toThrow('private_data_revision_conflict');
  expect(readFileSync(path.join(other.root, 'days/note'), 'utf8')).toBe('new');
  expect([...published(other), readdirSync(other.journals)]).toEqual([true, true, true, []]);
});

const record = { schemaVersion: 1, pluginId: 'notes', folder: PROJECT, ops: [{ path: 'a', text: '' }] };
/**
 * The file name carries the key of the project that the record names as its folder.
 */
const OWN_NAME = `notes@${stateKey(PROJECT)}.json`;

// In turn: a name without the project's key, a name with a wrong key, a content that is no record,
// a path that leaves the namespace, and a secret under another plugin's prefix. The last three
// have the right name, so only their content can be the reason.
test.each([
  ['notes.json', record],
  ['notes@elsewhere.json', record],
  [OWN_NAME, null],
  [OWN_NAME, { ...record, ops: [{ path: '../a', text: '' }] }],
  [OWN_NAME, { ...record, secrets: [{ location: { scope: 'machine' }, key: 'other:token', blob: 'x' }] }],
])('a journal that this host cannot have written is set aside (%#)', (name, content) => {
  const { transactions, journals, root, reports } = startStorage(temporaryFolder());
  put(path.join(journals, name), JSON.stringify(content));
  expect(transactions.recoverAll()).toBe(0);
  // The journal is renamed rather than deleted, nothing is written to the namespace, and there is
  // one report.
  expect([readdirSync(journals), existsSync(root), reports.length]).toEqual([[`${name}.rejected`], false, 1]);
});

// Each entry ends a fully staged transaction in its own way. The two that make a call also check
// the refusal, as the call itself must fail.
test.each<[string, Spoil]>([
  ['its deadline', ({ clock }) => clock.advance(LIMITS.deadlineMs)],
  ['its page', ({ transactions }) => transactions.dropSender(1)],
  ['a drain', ({ transactions }) => transactions.quiesce({ opId: 'a', phase: 'draining', order: ['notes'] })],
  [
    'a setting for the wrong layer',
    ({ effects, actor }, txId) =>
      expect(() => effects.setSetting(actor, txId, 'a', 1, 'machine')).toThrow('in the project layer'),
  ],
  [
    'its caller',
    ({ effects }, txId) =>
      expect(() => effects.commit(actorOf({ signal: AbortSignal.abort() }), txId)).toThrow('abort'),
  ],
])('a transaction ends with %s', async (_name, end) => {
  const host = startStorage(temporaryFolder());
  const txId = stageAll(host);
  await end(host, txId);
  expect(() => host.effects.read(host.actor, txId, 'a')).toThrow('invalid_storage_tx_ref');
  // Whatever ended it, none of the staged work may reach the disk.
  expect(published(host)).toEqual([false, false, false]);
});

test('transactions are their owner’s alone, few, and fenced until their own drain is released', () => {
  const { transactions, effects, actor, begin } = startStorage(temporaryFolder());
  // Uses up all that one installation may have open.
  const [txId = ''] = many(LIMITS.perInstallation).map(() => begin());
  // Another page of the same plugin is refused too, since the count goes by plugin and not by
  // page.
  expect(() => begin(actorOf({ senderId: 2 }))).toThrow('storage_transaction_busy');
  for (const stranger of [actorOf({ senderId: 2 }), actorOf({ pluginId: 'other' })]) {
    // Does nothing and does not throw. The read below shows that the transaction is still open.
    effects.abort(stranger, txId);
    expect(() => effects.read(stranger, txId, 'a')).toThrow('invalid_storage_tx_ref');
  }
  // The letter takes two bytes, so this is two bytes over the limit, while the count of characters
  // is only about half of it.
  expect(() => effects.write(actor, txId, 'a', 'я'.repeat(LIMITS.maxFileBytes / 2 + 1))).toThrow(
    'storage_quota_exceeded',
  );
  expect(effects.read(actor, txId, 'a')).toBeNull();
  transactions.quiesce({ opId: 'a', phase: 'draining', order: ['notes'] });
  // A release by another operation leaves the fence up, even though it names the plugin.
  transactions.quiesce({ opId: 'b', phase: 'released', order: ['notes'] });
  expect(() => begin()).toThrow('storage_update_barrier');
  // The operation id alone lifts the fence; the empty order does not matter.
  transactions.quiesce({ opId: 'a', phase: 'released', order: [] });
  // There is room again because the drain ended all of the plugin's open transactions.
  expect(begin()).not.toBe(txId);
});
