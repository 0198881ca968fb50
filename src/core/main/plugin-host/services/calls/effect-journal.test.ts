/*
 * Drives the effect journal through its public methods and checks one promise: a keyed effect
 * reaches the outside at most once unless a person discards its unknown outcome. Several tests let
 * two journals share one profile folder, so that each sees the other's records through the file;
 * ending one stands for a crash. The others use a store in memory or one whose writes fail, to
 * reach limits and failures without a disk. The usual path is begin, markDispatched, settle, and a
 * test stops between these steps to leave the state that it needs.
 */
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { runRandomSteps } from '#core/shared/testing/random-steps.ts';
import { useFileLeaseDirectory } from '../../../filesystem/durable/lease-file.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { ApplicationInstances } from '../../../workspace/instances.ts';
import { HOST_SERVICE_EFFECT_LIMITS } from '../limits.ts';
import { PluginHostServiceEffectJournal } from './effect-journal.ts';
import { hostServiceRecoveryId, type HostServiceEffectSubject } from './effect-record.ts';
import { createPluginHostServiceEffectJournalStore } from './effect-store.ts';

/**
 * Has the stored form of a digest, because a record with any other is filtered out when another
 * process parses the file.
 */
const digest = `sha256:${'a'.repeat(64)}`;
/**
 * Shared by all subjects: a fresh one for each call would change the request digest and turn every
 * retry into a conflict.
 */
const sourceRevision = mintPluginRefHandle();
const KEYS = Array.from({ length: 5 }, mintPluginRefHandle);

/**
 * Called twice without changes, it describes the same request. Another installationId, localId or
 * idempotencyKey names another effect; another input or packageDigest under the same three is a
 * conflict.
 */
function effect(changes: Partial<HostServiceEffectSubject> = {}): HostServiceEffectSubject {
  return {
    installationId: 'one',
    packageDigest: digest,
    catalogueDigest: digest,
    sourceRevision,
    localId: 'notes',
    operationId: 'add',
    effect: 'write',
    idempotencyKey: KEYS[0]!,
    input: { text: 'hello' },
    ...changes,
  };
}

function createProfile() {
  const folder = temporaryFolder();
  useFileLeaseDirectory(folder);
  const clock = { now: 1000 };
  const onFailure = vi.fn();
  return {
    clock,
    onFailure,
    file: path.join(folder, 'plugin-host-service-effects.json'),
    /** A process of the application; `end` is its death, by whatever cause. */
    start(limits = HOST_SERVICE_EFFECT_LIMITS) {
      const instances = new ApplicationInstances(folder, () => false);
      // Each process gets its own store, whose cache of the last text is private, so what the
      // other one wrote is really parsed.
      const store = createPluginHostServiceEffectJournalStore(folder);
      const journal = new PluginHostServiceEffectJournal({ store, instances, limits, now: () => clock.now, onFailure });
      // Nothing is flushed or settled here: unfinished records stay in the file for a surviving
      // process to find.
      return { journal, end: () => instances.dispose() };
    },
  };
}

function begun(journal: PluginHostServiceEffectJournal, subject = effect()) {
  const start = journal.begin(subject);
  if (start.outcome !== 'started') throw new Error(start.outcome);
  return start.record;
}

test('a retry gets the first answer, also in another process, and a key stands for one request', () => {
  const profile = createProfile();
  const [first, second] = [profile.start(), profile.start()];
  const record = first.journal.markDispatched(begun(first.journal));
  expect(second.journal.begin(effect()).outcome).toBe('pending');
  // The result goes through JSON before it is kept, so `left` is gone and the replay has the
  // status alone.
  first.journal.settle(record, { status: 201, left: undefined });
  const replay = { outcome: 'replay', record: { state: 'settled', result: { status: 201 } } };
  expect(second.journal.begin(effect())).toMatchObject(replay);
  // Both changes keep installation, service and key, so the earlier record is found, but its
  // request digest differs.
  for (const change of [{ input: { text: 'bye' } }, { packageDigest: `sha256:${'b'.repeat(64)}` }]) {
    expect(second.journal.begin(effect(change))).toEqual({ outcome: 'conflict' });
  }
  expect(second.journal.begin(effect({ installationId: 'two' })).outcome).toBe('started');
  expect(statSync(profile.file).mode & 0o777).toBe(0o600);
  expect(() => first.journal.begin(effect({ idempotencyKey: 'again' }))).toThrow(TypeError);
  const text = readFileSync(profile.file, 'utf8');
  // The store joins cached texts of single records by hand; this holds their indentation and
  // commas to what JSON.stringify would write.
  expect(text).toBe(`${JSON.stringify(JSON.parse(text), null, 2)}\n`);
});

test('a crash after the dispatch asks the person, whose word the next retry gets', () => {
  const profile = createProfile();
  const [crashing, running] = [profile.start(), profile.start()];
  for (const key of KEYS.slice(0, 2)) {
    crashing.journal.markDispatched(begun(crashing.journal, effect({ idempotencyKey: key })));
  }
  // The two intents differ only in their process. After the crash this one is dropped, since
  // nothing was sent, while the next stays an intent.
  begun(crashing.journal, effect({ idempotencyKey: KEYS[2]! }));
  begun(running.journal, effect({ idempotencyKey: KEYS[3]! }));
  expect(running.journal.unresolved()).toEqual([]);
  crashing.end();

  const { journal } = running;
  const [applied, discarded] = journal.unresolved();
  expect(new Set([applied!, discarded!].map(hostServiceRecoveryId)).size).toBe(2);
  expect(journal.get('one', 'notes', KEYS[2])).toEqual({ found: false });
  expect(journal.get('one', 'notes', KEYS[3])).toMatchObject({ record: { state: 'intent' } });

  expect(journal.resolveUnknown(applied!, 'applied')).toBe(true);
  expect(journal.resolveUnknown(applied!, 'discard')).toBe(false);
  expect(journal.resolveUnknown(discarded!, 'discard')).toBe(true);
  const result = { ok: true, status: 0, data: null, outcome: 'outcome-unknown' };
  // Status 0 marks an acknowledgement by the person, not an answer of the service. The discarded
  // key has no record left, so it starts anew.
  expect(journal.begin(effect())).toMatchObject({ outcome: 'replay', record: { result } });
  expect(journal.begin(effect({ idempotencyKey: KEYS[1]! })).outcome).toBe('started');
});

test('an effect stays known when the clock is set back, and is forgotten a week after its end', () => {
  const profile = createProfile();
  const first = profile.start();
  const record = first.journal.markDispatched(begun(first.journal));
  profile.clock.now = 10;
  // Created at 1000 and settled at 10, the record is stamped max(1000, 10) = 1000. A stamp of 10
  // would precede its creation, and the next process would drop the record and repeat the effect.
  first.journal.settle(record, null);
  first.end();
  expect(profile.start().journal.begin(effect()).outcome).toBe('replay');
  // The limit for old results is now 1001, just past the stamp of 1000.
  profile.clock.now = 1001 + HOST_SERVICE_EFFECT_LIMITS.retentionMs;
  expect(profile.start().journal.all()).toEqual([]);
});

test.each(['{"schemaVersion":1,', '{"schemaVersion":2,"records":[]}'])('%s is left alone', (text) => {
  const profile = createProfile();
  writeFileSync(profile.file, text);
  const { journal } = profile.start();
  expect([journal.unresolved(), journal.all()]).toEqual([[], []]);
  expect(() => journal.begin(effect())).toThrow('host-service effect journal is not writable');
  expect(readFileSync(profile.file, 'utf8')).toBe(text);
  // The constructor's look reports the failure; later looks stay silent until one succeeds.
  expect(profile.onFailure).toHaveBeenCalledOnce();
});

test('a journal that can no longer be written still answers, and refuses new effects', () => {
  // The settled record's stamp of 1 is far older than the retention, so it is forgotten; the
  // dispatched one becomes unknown in memory although writing that down fails.
  const records = Object.freeze([
    { ...begunRecord(), idempotencyKey: KEYS[0]!, state: 'settled', result: 1, updatedAt: 1 },
    { ...begunRecord(), idempotencyKey: KEYS[1]!, state: 'dispatched' },
  ] as const);
  const onFailure = vi.fn();
  const journal = new PluginHostServiceEffectJournal({
    store: {
      read: () => records,
      change() {
        throw new Error('ENOSPC');
      },
    },
    instances: { claim: (row) => ({ ...row, instance: '' }), abandoned: (rows) => [...rows] },
    onFailure,
  });
  expect(journal.unresolved()).toMatchObject([{ idempotencyKey: KEYS[1], state: 'outcome-unknown' }]);
  expect(journal.all()).toHaveLength(1);
  expect(() => journal.begin(effect({ idempotencyKey: KEYS[2]! }))).toThrow('not writable');
  expect(onFailure).toHaveBeenCalledOnce();
});

const inMemory = { claim: <Row extends object>(row: Row) => ({ ...row, instance: '' }), abandoned: () => [] };

function begunRecord() {
  return begun(new PluginHostServiceEffectJournal({ instances: inMemory }));
}

test('holds a full journal to its limits', () => {
  const { journal } = createProfile().start({ ...HOST_SERVICE_EFFECT_LIMITS, recordsPerInstallation: 1 });
  const record = begun(journal);
  // Only settled results give way to a new effect. The one record is still an intent, so there is
  // no room until it is abandoned.
  expect(journal.begin(effect({ idempotencyKey: KEYS[1]! }))).toEqual({ outcome: 'capacity' });
  journal.abandon(record);
  expect(() => journal.abandon(record)).toThrow('only a current undispatched');
  expect(() => journal.settle(record, null)).toThrow('no longer current');
  expect(journal.begin(effect({ idempotencyKey: KEYS[1]! })).outcome).toBe('started');
});

test.each([
  { writes: 600, answer: 'done', kept: { data: 'done' } },
  { writes: 3, answer: 'x'.repeat(2 * 1024 * 1024), kept: { data: null, isCut: true } },
])('$writes writes leave room for the next, and none is made twice', ({ writes, answer, kept }) => {
  const journal = new PluginHostServiceEffectJournal({ instances: inMemory });
  for (let write = 0; write < writes; write += 1) {
    const subject = effect({ installationId: `plugin-${write % 5}`, idempotencyKey: mintPluginRefHandle() });
    // Settling at once makes each result one that may be forgotten for a later write. The 600
    // writes fall on five installations, 120 each.
    journal.settle(journal.markDispatched(begun(journal, subject)), { ok: true, status: 201, data: answer });
    const result = { ok: true, status: 201, ...kept };
    expect(journal.begin(subject)).toMatchObject({ outcome: 'replay', record: { result } });
  }
});

test('a keyed effect runs at most once over retries, crashes and processes', () =>
  runRandomSteps({
    stepsPerRun: 80,
    start() {
      const profile = createProfile();
      const live = [profile.start(), profile.start()];
      /** What the outside has seen, and the keys that the person has freed again. */
      return { profile, live, sent: new Map<string, number>(), allowed: new Map<string, number>() };
    },
    steps: {
      call({ live, sent }, random) {
        const [{ journal }, idempotencyKey] = [random.pick(live), random.pick(KEYS)];
        const start = journal.begin(effect({ idempotencyKey }));
        if (start.outcome !== 'started') return start.outcome;
        // Stays pending while its process lives, and frees the key after a crash.
        if (random.chance(0.2)) return 'left as intent';
        const record = journal.markDispatched(start.record);
        sent.set(idempotencyKey, (sent.get(idempotencyKey) ?? 0) + 1);
        if (random.chance(0.5)) journal.settle(record, 'done');
        return 'sent';
      },
      crash({ live, profile }, random) {
        // Taken out of the list before it ends, so no later step calls a dead process.
        live.splice(random.below(live.length), 1)[0]!.end();
        live.push(profile.start());
      },
      decide({ live, allowed }, random) {
        const { journal } = random.pick(live);
        const [unknown] = journal.unresolved();
        const decision = random.pick(['applied', 'discard'] as const);
        if (!unknown || !journal.resolveUnknown(unknown, decision)) return 'nothing';
        const key = unknown.idempotencyKey;
        if (decision === 'discard') allowed.set(key, (allowed.get(key) ?? 0) + 1);
        return decision;
      },
    },
    check({ sent, allowed }) {
      // A second send of a key needs one discard: 2 <= 1 + 1. "applied" earns none.
      for (const [key, count] of sent) expect(count).toBeLessThanOrEqual(1 + (allowed.get(key) ?? 0));
    },
    end: ({ live }) => live.forEach(({ end }) => end()),
  }));
