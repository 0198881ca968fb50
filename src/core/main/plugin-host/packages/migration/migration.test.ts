/*
 * Runs schema migrations end to end, from a prepared copy through publication to recovery and the
 * sweep of old data, and also checks the relinking of credential paths. `profile` sets up a plugin
 * with real files and in-memory settings and secrets; each call of its `start` makes a fresh
 * runtime over them, which stands for a restart of the host. The real migration realm runs in this
 * process, joined to the runtime by a channel that delivers messages asynchronously. Updates of
 * state, settings and secrets share one step counter, so a test can cut a publication short at a
 * chosen write.
 */
import { cpSync, readdirSync, readFileSync, statSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { PLUGIN_MIGRATION_LIMITS } from '#contracts/plugin-api/updates/limits.ts';
import { type MigrationCtx, pluginMigrationMessageIssue } from '#contracts/plugin-api/updates/migration-protocol.ts';
import { createMigrationRealm } from '#runtime/migration/realm.ts';
import { useFileLeaseDirectory } from '../../../filesystem/durable/lease-file.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { createSecretMigrationPort } from '../../../settings/secrets/secret-migration.ts';
import { filesOf } from '../installation/testing.ts';
import { jsonOf, put } from '../removal/testing.ts';
import type { PluginMigrationChannel, PluginSchemaStateStore } from './contract.ts';
import { relinkLegacyCredentialCatalog } from './credential-relink.ts';
import { PLUGIN_MIGRATION_ROLLBACK_WINDOW_MS } from './limits.ts';
import { PluginSchemaRuntime } from './schema-runtime.ts';
import { createPluginSchemaStateStore, PLUGIN_SCHEMA_STATE_FILENAME } from './state-store.ts';

/**
 * The channel comes as a second argument so that a test can close the container in the middle of
 * its own run.
 */
type Migrate = (context: MigrationCtx, container: PluginMigrationChannel) => unknown;

const SUBJECT = { pluginId: 'notes', key: 'notes' };
/**
 * Only storage moves, from version 1 to 2. Tests that pass {} instead use a manifest that declares
 * no schema at all.
 */
const SECOND = {
  dataSchema: { versions: { storage: 2 }, migrations: [{ domain: 'storage', direction: 'forward', from: 1, to: 2 }] },
} as const;
const source = (): string => '';

/** The most that was on its way to the host at once. */
const most = { calls: 0, characters: 0 };

/** The real realm, in this process. */
function containerOf(migrate: Migrate): PluginMigrationChannel {
  // Characters of each call by its id, kept from the moment the realm posts it until the host
  // answers.
  const unanswered = new Map<number, number>();
  let [hear, exit] = [(_message: unknown) => {}, () => {}];
  const receive = createMigrationRealm({
    post(message) {
      if (message.type === 'op') unanswered.set(message.id, message.args.join('').length);
      most.calls = Math.max(most.calls, unanswered.size);
      most.characters = Math.max(
        most.characters,
        unanswered.values().reduce((sum, length) => sum + length, 0),
      );
      // The clone stands in for the process boundary: neither side can change the other's objects.
      // `hear` is read at the moment of posting, so the host has to register its listener before
      // the realm speaks.
      setImmediate(hear, structuredClone(message));
    },
    // The realm gets the test's function whatever code it was sent, which is why `source` can be
    // empty.
    load: async () => ({ migrate: (context: MigrationCtx) => migrate(context, channel) }),
  });
  const channel: PluginMigrationChannel = {
    post(message) {
      // The start message answers no call and is left out of the count.
      if (message.type !== 'start') unanswered.delete(message.id);
      setImmediate(receive, message);
    },
    onMessage: (listener) => void (hear = listener),
    onExit: (listener) => void (exit = listener),
    // There is no process to end, so closing reports the exit directly.
    close: () => exit(),
  };
  return channel;
}

function profile(migrate: Migrate) {
  const root = temporaryFolder();
  // Leases lie outside `root`; otherwise their files could show up where a test lists everything
  // under it.
  useFileLeaseDirectory(temporaryFolder());
  const data = path.join(root, 'data', 'notes');
  put(path.join(data, 'note.txt'), 'milk');
  const secrets = new Map([
    ['notes:a', 'first'],
    ['notes:b', 'second'],
  ]);
  // Shared by all runtimes of one profile, so what one has written outlives it as a disk would.
  // Infinity stays Infinity when decremented, so nothing is killed until a test sets a number.
  const world = { settings: {}, installed: 2, now: 0, runs: 0, stepsLeft: Infinity };
  /** The process ends when its steps are used up. */
  const step = <Answer>(effect: () => Answer): Answer => {
    // With 2 steps left, two effects happen and the third throws. The counter stays below zero
    // afterwards, so every later effect throws as well, as after a real end of the process.
    if (world.stepsLeft-- <= 0) throw new Error('killed');
    return effect();
  };
  function storeIn(folder: string): PluginSchemaStateStore {
    const real = createPluginSchemaStateStore(folder);
    // Only `update` is replaced; reads and the other members reach the real store through the
    // prototype.
    return Object.assign(Object.create(real), { update: (mutate: never) => step(() => real.update(mutate)) });
  }
  // Another folder gives the runtime another state file, while the data directory, settings and
  // secrets stay the same.
  const start = (folder = root) =>
    new PluginSchemaRuntime(storeIn(folder), {
      dataDirectory: () => data,
      settings: () => world.settings,
      writeSettings: (_subject, settings) => step(() => void (world.settings = settings)),
      secrets: () =>
        createSecretMigrationPort(
          () => secrets,
          async (mutate) => void step(() => mutate(secrets)),
        ),
      secretKey: (id, key) => `${id}:${key}`,
      now: () => world.now,
      installationId: () => 'one',
      installedTarget: () => ({ storage: world.installed, settings: 1, secrets: 1 }),
      // Counts the containers opened, which shows whether a migration ran again.
      open: async () => (world.runs++, containerOf(migrate)),
      legacyCredentialPaths: [
        {
          packageId: 'notes',
          catalogs: ['hosts.json'],
          field: 'keyFile',
          relink: { key: 'key', value: 'relink-required' },
        },
      ],
      inTurn: (work) =>
        Promise.resolve()
          .then(work)
          .then(() => true),
      report() {},
      released() {},
    });
  return { root, data, secrets, world, start, note: () => readFileSync(path.join(data, 'note.txt'), 'utf8') };
}

/**
 * Made so that a repeated run would show: a second one over its own result would write "milk!!".
 * The delete has to come before the rebind, because a rebind to a key that still exists is
 * refused.
 */
const exclaim: Migrate = async ({ storage, secrets }) => {
  await storage.write('note.txt', `${await storage.read('note.txt')}!`);
  await secrets.delete('b');
  await secrets.rebind('a', 'b');
  return { settings: { layout: 'list' } };
};

it('shows a run the data as it was, nothing behind a link, and its own changes of secrets', async () => {
  const seen: unknown[] = [];
  const { start, data, secrets } = profile(async ({ storage, secrets, from, to }) => {
    const refusal = (call: Promise<unknown>) => call.catch((error: Error) => error.message);
    await storage.write('note.txt', 'new');
    await storage.write('more/one.txt', '');
    // After the write the read still answers "milk" and the listing lacks "more": a run reads the
    // old data, not its own output.
    seen.push(from.storage, to.storage, await storage.read('note.txt'), await storage.list('.'));
    seen.push(await storage.read('link/private.txt'), await storage.list('link'), await storage.remove('none'));
    seen.push(
      await refusal(storage.write('more', '')),
      await refusal(secrets.rebind('a', 'b')),
      await secrets.delete('b'),
    );
    // Secrets behave the other way round: once "b" is deleted it is missing for a rebind, and "a"
    // may take its name.
    seen.push(await refusal(secrets.rebind('b', 'c')), await secrets.rebind('a', 'b'), await secrets.exists('a'));
  });
  // The link leads out of the namespace to a real file, so the null and the empty list come from
  // the link being refused, not from an absent target.
  symlinkSync(path.dirname(put(path.join(temporaryFolder(), 'private.txt'), 'private')), path.join(data, 'link'));
  expect(await start().prepare('op', SUBJECT, SECOND, source)).toBeNull();
  const files = [1, 2, 'milk', [{ name: 'note.txt', kind: 'file' }], null, [], false, 'not a file'];
  expect(seen).toEqual([...files, 'secret_exists', true, 'secret_missing', null, false]);
  expect(readFileSync(path.join(data, 'note.txt'), 'utf8')).toBe('milk');
  expect([...secrets.keys()]).toEqual(['notes:a', 'notes:b']);
});

it('gets few calls at a time and no long text, however the package goes about it', async () => {
  // The peaks belong to the whole file, so those of earlier tests must be cleared first.
  Object.assign(most, { calls: 0, characters: 0 });
  const { pieceCharacters, maxCallsInFlight, maxCharactersInFlight } = PLUGIN_MIGRATION_LIMITS;
  // Whichever way it is cut, an end falls inside a character.
  const long = `a${'🙂'.repeat(pieceCharacters)}`;
  const { start, data } = profile(async ({ storage }) => {
    // Five long copies and 300 empty notes start together, so both the limit on characters and the
    // one on calls come under pressure.
    const copies = Array.from({ length: 5 }, async (_, index) =>
      storage.write(`${index}.txt`, (await storage.read('long.txt'))!),
    );
    const notes = Array.from({ length: 300 }, (_, index) => storage.write(`notes/${index}`, ''));
    await Promise.all([...copies, ...notes]);
  });
  put(path.join(data, 'long.txt'), long);
  const runtime = start();
  expect(await runtime.prepare('op', SUBJECT, SECOND, source)).toBeNull();
  await runtime.commit(SUBJECT, SECOND);
  const files = filesOf(data);
  // 307 is note.txt and long.txt, the 5 copies and the 300 notes. Comparing the whole text shows
  // that no character was broken where the pieces meet.
  expect([Object.keys(files).length, files['0.txt'] === long, files['4.txt'] === long]).toEqual([307, true, true]);
  // Equality, not just a bound: the calls must really fill the allowance, or the test would prove
  // little.
  expect(most.calls).toBe(maxCallsInFlight);
  expect(most.characters).toBeLessThanOrEqual(maxCharactersInFlight);
});

// Each row ends a run in another way. In the quota row "я" takes two bytes in UTF-8, so the text
// has as many characters as bytes are allowed and twice the size.
it.each<[string, Migrate]>([
  ['migration_failed', () => Promise.reject(new Error('no'))],
  ['migration_unsupported', () => 'unsupported'],
  ['migration_protocol_violation', ({ storage }) => storage.write('../other/note.txt', '')],
  ['migration_protocol_violation', () => ({ settings: { size: Number.NaN } })],
  ['migration_quota_exceeded', ({ storage }) => storage.write('a', 'я'.repeat(PLUGIN_MIGRATION_LIMITS.maxFileBytes))],
  ['migration_container_gone', (_context, container) => container.close()],
])('answers %s, and leaves no trace', async (code, migrate) => {
  const { start, root } = profile(migrate);
  const runtime = start();
  expect(await runtime.prepare('op', SUBJECT, SECOND, source)).toBe(code);
  // The listing covers the whole profile, so a leftover staging folder or state file would fail it
  // too.
  expect(filesOf(root)).toEqual({ [path.join('data', 'notes', 'note.txt')]: 'milk' });
  expect(runtime.hold('notes')).toBeNull();
});

// "toString" is a name that plain objects inherit, so a lookup of calls that ignored ownership
// would find it.
it.each([
  [{ type: 'done' }, 'settings are an object'],
  [{ type: 'failed', why: '' }, 'a failure carries nothing'],
  [{ type: 'op', id: 1, op: 'toString', args: [] }, 'unknown call'],
  [{ type: 'op', id: 1, op: 'storage.read', args: ['.', 0] }, 'the namespace root is not a file'],
  [{ type: 'op', id: 1, op: 'storage.read', args: ['c:/x', 0] }, 'a path uses forward slashes only'],
  [{ type: 'op', id: 1, op: 'secrets.rebind', args: ['a'] }, 'wrong number of arguments'],
])('refuses %j', (message, issue) => expect(pluginMigrationMessageIssue(message)).toBe(issue));

it.each([0, 1, 2, 3, 4, 5, 6, 7])(
  'publishes once although killed after %i steps, and sweeps in time',
  async (steps) => {
    const { start, root, world, secrets, note, data } = profile(exclaim);
    const killed = start();
    await killed.prepare('op', SUBJECT, SECOND, source);
    // Set after the preparation, so only the writes of the publication are counted. With 0 the
    // first of them already fails.
    world.stepsLeft = steps;
    await killed.commit(SUBJECT, SECOND).catch(() => {});
    world.stepsLeft = Infinity;

    const next = start();
    await next.recover();
    expect(next.admit(SUBJECT, SECOND, source)).toBeNull();
    // One run in all: recovery finishes from the prepared result and does not call `migrate`
    // again, wherever the first attempt stopped.
    expect([note(), world.settings, world.runs]).toEqual(['milk!', { layout: 'list' }, 1]);
    // "b" now holds what "a" held, and its deleted value waits under a key that carries the
    // operation's id.
    expect(Object.fromEntries(secrets)).toEqual({ 'notes:b': 'first', '.migration:notes:op:b': 'second' });
    expect(readdirSync(path.dirname(data))).toEqual(['.notes.pre-op', 'notes']);
    // The stored storage version is now 2, so a manifest without a schema may not open this data.
    expect(next.admit(SUBJECT, {}, source)).toEqual({ kind: 'refused', code: 'storage_schema_newer' });

    // The clock stands exactly at the window's length, which already counts as over.
    world.now = PLUGIN_MIGRATION_ROLLBACK_WINDOW_MS;
    const copy = temporaryFolder();
    cpSync(root, copy, { recursive: true });
    // The copied state file still names entries of the first profile. A runtime over the copy must
    // leave them alone, and only the owner's recovery below removes them.
    await start(copy).recover();
    expect(readdirSync(path.dirname(data))).toEqual(['.notes.pre-op', 'notes']);
    await next.recover();
    expect([[...secrets.keys()], readdirSync(path.dirname(data))]).toEqual([['notes:b'], ['notes']]);
  },
);

it('drops a prepared migration whose package never came', async () => {
  const { start, world, data, note } = profile(exclaim);
  await start().prepare('op', SUBJECT, SECOND, source);
  // The installed package is still at version 1, so the prepared result has no package to belong
  // to and recovery drops it.
  world.installed = 1;
  const next = start();
  await next.recover();
  expect([next.admit(SUBJECT, {}, source), note(), readdirSync(path.dirname(data))]).toEqual([null, 'milk', ['notes']]);
});

it('holds a plugin while its data is migrated at a start, and does not try a failed one again', async () => {
  for (const [migrate, hold] of [
    [exclaim, null],
    [() => 'unsupported', { kind: 'failed', code: 'migration_unsupported' }],
  ] as const) {
    const { start, world } = profile(migrate);
    const runtime = start();
    expect(runtime.admit(SUBJECT, SECOND, source)).toEqual({ kind: 'migrating' });
    // The migration goes on in the background, so the test asks until the hold changes. Every
    // question is an admission too, and still only one run may be counted below.
    await vi.waitFor(() => expect(runtime.admit(SUBJECT, SECOND, source)).toEqual(hold), 10_000);
    expect([runtime.hold('notes'), world.runs]).toEqual([hold, 1]);
  }
});

it('migrates nothing while the state file is of a newer version', async () => {
  const { start, root, note } = profile(exclaim);
  // The file must come out as it went in, since this runtime can't know what a newer format holds.
  const file = put(path.join(root, PLUGIN_SCHEMA_STATE_FILENAME), { schemaVersion: 2 });
  expect(await start().prepare('op', SUBJECT, SECOND, source)).toBe('migration_host_failed');
  expect([jsonOf(file), note()]).toEqual([{ schemaVersion: 2 }, 'milk']);
});

it('leaves a catalog its long numbers', () => {
  const relink = { key: 'key', value: 'relink-required' } as const;
  const row = { packageId: 'notes', catalogs: [], field: 'keyFile', relink };
  // The id is 2^53 + 1, the first whole number that a double can't hold.
  const text = '{ "schemaVersion": 1, "items": [{ "id": 9007199254740993, "keyFile": "/id" }] }';
  expect(relinkLegacyCredentialCatalog(row, text)).toMatchObject({ text: expect.stringContaining('9007199254740993') });
});

it('takes credential paths out of a catalog, and keeps its old text for a time', () => {
  const { start, data } = profile(exclaim);
  const old = { schemaVersion: 1, items: [{ name: 'a', keyFile: '/id', note: '' }, { name: 'b' }] };
  const file = put(path.join(data, 'hosts.json'), old);
  const runtime = start();
  // Relinking happens as part of an admission, even for a manifest that declares no schema.
  runtime.admit(SUBJECT, {}, source);
  expect(JSON.stringify(jsonOf(file)['items'])).toBe('[{"name":"a","note":"","key":"relink-required"},{"name":"b"}]');
  const copy = path.join(data, '..', '.notes.credential-relink-0', 'hosts.json');
  // The mask strips the file type bits and leaves the permissions, here read-only for the owner.
  expect([jsonOf(copy), statSync(copy).mode & 0o777]).toEqual([old, 0o400]);
});
