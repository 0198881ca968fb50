/*
 * Drives the update coordinator against a real journal file in a test folder, a hand-moved clock
 * and ports that record what they are told. The shared helper makes one profile; coordinators
 * started from it use the same folder, clock and world, so a further start stands for a restart or
 * a second process. An update runs in the order the coordinator needs: admission, barrier, commit
 * of the installed set, then a clock step that lets the release report come in. Expectations
 * mostly read the journal back from disk, together with the discarded folders and the leases still
 * held.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { PluginQuiesceNotice } from '#contracts/plugin-api/updates/quiesce.ts';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import type { PluginUpdatePorts, UpdateJournal } from './contract.ts';
import { PluginUpdateCoordinator } from './coordinator.ts';
import { commitPluginInstalledSet } from './installed-set.ts';
import { createPluginUpdateJournalStore } from './journal-store.ts';
import { PLUGIN_UPDATE_HEALTH_LIMITS as LIMITS, PLUGIN_UPDATE_JOURNAL_FILENAME } from './limits.ts';
import { pluginUpdateResumeEvidenceAt } from './recovery.ts';
import type { PluginUpdateCandidate } from './rules/candidates.ts';
import { handoverDigest, type PluginUpdateHandover } from './rules/handover.ts';
import { installedRow, secondSchema, service } from './testing.ts';

/**
 * The observation that counts as proof for a new package. The same work with the origin `plugin`
 * does not count, as the first test of a released update shows.
 */
const WORK = { kind: 'work', outcome: 'succeeded', surface: 'action', origin: 'user' } as const;

/** One profile with the packages "a" and "b", of which "b" can use a service of "a". */
function profile() {
  const folder = makeFolder();
  const file = join(folder, PLUGIN_UPDATE_JOURNAL_FILENAME);
  const clock = createTestClock();
  // Shared by the ports of every coordinator of this profile. Tests change `rows` and `resumes`
  // between steps to move the installed set or to make a package fail to resume.
  const world = {
    rows: [
      installedRow('a', { offers: [service('s')] }),
      installedRow('b', { needs: [service('s', { optional: true })] }),
    ],
    resumes: 'ready' as 'ready' | 'failed',
    notices: [] as string[],
    discarded: [] as string[],
    held: new Set<object>(),
  };
  // Records a notice as its phase and, where given, the commit flag. `join` turns an undefined
  // flag into nothing and `trim` drops the blank, so the texts are `presence`, `draining` or
  // `released false`. Only a release is answered with a report for each package.
  const quiesce = async ({ phase, order, committed }: PluginQuiesceNotice) => {
    world.notices.push([phase, committed].join(' ').trim());
    const report = phase === 'released' ? Object.fromEntries(order.map((id) => [id, world.resumes])) : {};
    return { complete: true, windows: [report] };
  };

  // Every call makes a new coordinator over the same journal folder. The given ports are spread
  // last, so they replace the defaults.
  function start(ports: Partial<PluginUpdatePorts> = {}): PluginUpdateCoordinator {
    const updates = new PluginUpdateCoordinator(createPluginUpdateJournalStore(folder), {
      now: () => clock.now(),
      setTimer: (delayMs, run) => clock.after(delayMs, run),
      installations: () => world.rows,
      discard: (path) => void world.discarded.push(path),
      holdRetained() {
        // The lease removes itself from the set, so `held.size` is the number of retained packages
        // that are still held.
        const lease = { release: () => void world.held.delete(lease) };
        world.held.add(lease);
        return lease;
      },
      // Answering with the digest of the question means agreeing to exactly what was shown, so by
      // default every question is accepted.
      disclose: ({ digest }) => digest,
      quiesce,
      ...ports,
    });
    onTestFinished(() => updates.health.dispose());
    return updates;
  }

  /** As the install coordinator leads it. Answers the folder of the replaced package. */
  async function update(
    updates: PluginUpdateCoordinator,
    opId: string,
    candidate: PluginUpdateCandidate,
    kind = 'update',
  ) {
    // The retired folder is named after the operation, `op` giving `op.old`, so that a discarded
    // path tells which update it came from.
    const paths = { pluginId: candidate.pluginId, target: '', retired: join(folder, `${opId}.old`) };
    // Throws when the folder is already there, so an operation id can be used for one update in
    // each profile.
    mkdirSync(paths.retired);
    expect(updates.admit(opId, candidate.pluginId, candidate)).toBeNull();
    expect(await updates.barrier(opId)).toBe(true);
    // Stands in for the install journal: one pending row whose only member is this package, and a
    // commit that succeeds.
    const journal = { pending: () => [{ opId, kind, ...paths, members: [paths] }], commit: () => 1 };
    await commitPluginInstalledSet({ opId, journal, updates });
    // The coordinator does not await the report of the release. This step gives it the turns to
    // arrive before the test goes on.
    await clock.advance(0);
    return paths.retired;
  }

  // Read from disk each time, so it shows what another process would find and not what a
  // coordinator holds in memory.
  const stored = () => JSON.parse(readFileSync(file, 'utf8')) as UpdateJournal;
  return { folder, file, clock, world, start, update, stored };
}

describe('the barrier', () => {
  test('drains only after the person agreed, and the journal keeps what they saw', async () => {
    const { start, world, stored } = profile();
    // The first question is left unanswered, which has to count as a refusal.
    const disclose = vi.fn<NonNullable<PluginUpdatePorts['disclose']>>().mockReturnValueOnce(null);
    const updates = start({ disclose: (...given) => disclose(...given) });
    // The candidate offers nothing, while `b` can use the service `s` of `a`. That loss is what
    // has to be disclosed.
    updates.admit('op', 'a', { pluginId: 'a', offers: [] });
    expect(await updates.barrier('op')).toBe(false);
    // Only `presence` was sent: a refusal at the disclosure comes before any window is told to
    // drain.
    expect([updates.refusalOf('op')?.code, world.notices]).toEqual(['compatibility_impact', ['presence']]);

    disclose.mockImplementation(({ digest }) => digest);
    // Admitting again clears the earlier barrier failure. The refused question left no
    // acknowledgement, so it is put once more.
    updates.admit('op', 'a', { pluginId: 'a', offers: [] });
    expect(await updates.barrier('op')).toBe(true);
    const { digest, acknowledged, lines } = stored().open[0]!.disclosure!;
    expect([acknowledged, lines]).toEqual([digest, ['b loses service s (version 1) from a']]);
    updates.abandon('op');
    // The first two notices are the `presence` of each barrier. Abandoning after a drain sends the
    // release with `false`, since nothing was committed, and drops the record.
    expect([world.notices.slice(2), stored().open]).toEqual([['draining', 'released false'], []]);
  });

  test('asks again when a draft was begun meanwhile, and stops when the installed set moved', async () => {
    const { start, world } = profile();
    // One change is used up by each question: first a draft in `b`, which calls for a new
    // question, then another active digest, which ends the update.
    const changes = [{ draftGeneration: 1 }, { activeDigest: 'two' }];
    const updates = start({
      disclose({ digest }) {
        // The rows move while the question is open, which is the gap that the checks after the
        // disclosure must cover.
        world.rows = [world.rows[0]!, { ...world.rows[1]!, ...changes.shift() }];
        return digest;
      },
    });
    updates.admit('op', 'a', { pluginId: 'a', offers: [] });
    expect(await updates.barrier('op')).toBe(false);
    // The empty list proves that it asked at least twice, and no drain was sent although both
    // questions were answered with their digest.
    expect([changes, updates.refusalOf('op')?.code, world.notices]).toEqual([[], 'update_epoch_moved', ['presence']]);
  });

  test('releases the windows that drained when one stayed silent', async () => {
    const phases: string[] = [];
    const updates = profile().start({
      // `push` answers the new length, so the second notice, the one to drain, is reported as
      // incomplete.
      quiesce: async ({ phase }) => ({ complete: phases.push(phase) !== 2, windows: [] }),
    });
    updates.admit('op', 'a');
    expect(await updates.barrier('op')).toBe(false);
    updates.abandon('op');
    // The release is sent although the drain failed, because some windows may have come to rest
    // already.
    expect(phases).toEqual(['presence', 'draining', 'released']);
  });
});

describe('a released update', () => {
  test('keeps the old package until the new one has worked and lived long enough', async () => {
    const { start, update, clock, world, stored } = profile();
    const updates = start();
    const retired = await update(updates, 'op', { pluginId: 'a' });
    // Time alone is not enough: the old package is still held after twice the required active
    // span.
    await clock.advance(2 * LIMITS.healthyActiveMs);
    updates.health.observe('a', { ...WORK, origin: 'plugin' });
    expect([world.discarded, world.held.size]).toEqual([[], 1]);
    // With the time already served, one piece of user work settles the window, frees the lease and
    // discards the old package.
    updates.health.observe('a', WORK);
    expect([world.discarded, world.held.size]).toEqual([[retired], 0]);
    expect(stored()).toMatchObject({ open: [], health: [], candidateDecisions: [{ state: 'accepted', revision: 1 }] });
    await clock.advance(LIMITS.activeGapMs);
    // One activity gap later no timer is left, so a settled window does not keep the clock busy.
    expect(clock.pendingTimers).toBe(0);
  });

  test('that never proves itself makes the next one wait for a person, which then takes its place', async () => {
    const { start, update, clock, world } = profile();
    const first = start();
    const retired = await update(first, 'one', { pluginId: 'a' });
    // Nobody watches while the observation time runs out, so it is left to the next coordinator to
    // settle the window.
    first.health.dispose();
    await clock.advance(LIMITS.observationMs);
    const asked: unknown[] = [];
    // The comma expression notes the lines that were shown and then agrees to them.
    const updates = start({ disclose: ({ digest, lines }) => (asked.push(...lines), digest) });
    updates.health.settle();
    await update(updates, 'two', { pluginId: 'a' });
    // The question names the unproven package. Once the second update is released, the package
    // kept for the first one is discarded.
    expect([asked, world.discarded]).toEqual([['unverified a'], [retired]]);
    expect(updates.health.candidateSet('a', 'one')?.state).toBe('superseded');
    expect(updates.health.candidateSet('a')).toMatchObject({ opId: 'two', state: 'pending' });
  });

  const unpermitted = 'does not start, as the old one before it is allowed again,';
  test.each(['does not start', 'refuses its data', unpermitted])('that %s goes back by itself', async (fault) => {
    const { start, update, clock, world, stored } = profile();
    // Holds the rollback back until the test has seen the failed window and its pending rollback
    // in the journal.
    const turn = Promise.withResolvers<void>();
    const updates: PluginUpdateCoordinator = start({
      candidateOpened: () => fault !== 'refuses its data',
      lacksPermission: () => fault === unpermitted,
      async rollBack() {
        await turn.promise;
        // The restored package starts again, except in the case without permission. There it goes
        // on failing, and the rollback must still count as done.
        if (fault !== unpermitted) world.resumes = 'ready';
        // The way back is itself an update through the same coordinator, with an operation id and
        // a retired folder of its own.
        return Boolean(await update(updates, 'back', { pluginId: 'a' }, 'rollback-set'));
      },
    });
    // A package that refuses its data does start. Its failure comes from `candidateOpened` during
    // the release instead.
    if (fault !== 'refuses its data') world.resumes = 'failed';
    await update(updates, 'op', { pluginId: 'a' });
    expect(stored()).toMatchObject({ health: [{ state: 'failed' }], rollbacks: [{ state: 'pending' }] });
    expect(world.discarded).toEqual([]);
    turn.resolve();
    // The rollback passes through several asynchronous steps, so the clock is moved by zero on
    // every poll until no health row is left.
    await expect.poll(async () => (await clock.advance(0), stored().health)).toEqual([]);
    // The update took revision 1 and the rollback 2. Going back therefore counts the revision up
    // and does not return to the old number.
    expect(stored()).toMatchObject({ revision: 2, rollbacks: [], candidateDecisions: [{ state: 'rolled-back' }] });
    // Two folders were retired, one by the update and one by the way back, and as many are let go.
    expect(world.discarded).toHaveLength(2);
  });

  test.each<[string, Partial<PluginUpdatePorts>, Partial<PluginUpdateCandidate>, string]>([
    ['that acted', {}, {}, 'failed health_failed'],
    ['whose data moved', {}, { schema: secondSchema('forward', 'reverse') }, 'failed update_rollback_data_moved'],
    ['whose old package is gone', { exists: () => false }, {}, 'active-degraded update_old_set_missing'],
    [
      'whose restore throws',
      { rollBack: () => Promise.reject(new Error('full')) },
      {},
      'active-degraded rollback_failed',
    ],
    [
      'whose restore is never reported',
      { rollBack: async () => true },
      {},
      'active-degraded rollback_deadline_exceeded',
    ],
  ])('%s stays, with its old package, when it fails', async (name, ports, candidate, expected) => {
    const { start, update, clock, world, stored } = profile();
    const { health } = start(ports);
    // A second coordinator makes the update, so the one that observes the failure has to find the
    // window in the shared journal.
    await update(start(), 'op', { pluginId: 'a', ...candidate });
    // Once the package has had an effect outside, it is not taken back by itself: the window stays
    // `failed` with no rollback.
    if (name === 'that acted') health.observe('a', { kind: 'effect' });
    health.observe('a', { kind: 'fatal' });
    await clock.advance(0);
    // Twice the grace period takes a rollback that answered `true`, but never led to a release,
    // past its deadline.
    await clock.advance(2 * LIMITS.rollbackGraceMs);
    expect(stored().health.map(({ state, code }) => `${state} ${code}`)).toEqual([expected]);
    expect(world.discarded).toEqual([]);
  });

  test('can only be accepted once the old code is revoked', async () => {
    const { start, update } = profile();
    await update(start(), 'op', { pluginId: 'a' });
    const { health } = start({
      holdRetained() {
        throw Object.assign(new Error('revoked'), { name: 'PluginPackageCodeRevokedError' });
      },
    });
    // The refused rollback does not settle the window, so `accept` can still follow. A second
    // `accept` finds it settled.
    expect(health.decide('op', 'rollback')).toMatchObject({ code: 'rollback_code_revoked' });
    expect(health.decide('op', 'accept').ok).toBe(true);
    expect(health.decide('op', 'accept')).toMatchObject({ code: 'update_health_settled' });
  });

  test('holds the old package, which is read before the journal changes', async () => {
    const { start, update, world } = profile();
    const released: string[] = [];
    const updates = start({
      // Fails the test when called, which shows that the lease taken ahead is the one that is
      // used.
      holdRetained: () => expect.unreachable(),
      holdRetainedAhead: async (path) => ({ release: () => void released.push(path) }),
    });
    const retired = await update(updates, 'op', { pluginId: 'a' });
    // The coordinator has given back its advance hold by now. The empty list shows that the open
    // window still keeps the lease, until someone accepts.
    expect([released, world.held.size]).toEqual([[], 0]);
    expect(updates.health.decide('op', 'accept').ok).toBe(true);
    expect(released).toEqual([retired]);
  });

  test('takes one import for each package', async () => {
    const { start, update } = profile();
    const updates = start();
    await update(updates, 'op', { pluginId: 'a' });
    const register = (revision: number, letter: string) =>
      updates.health.registerCandidateImport(
        'a',
        'op',
        revision,
        `sha256:${letter.repeat(64)}`,
        `sha256:${'0'.repeat(64)}`,
      );
    // Evaluated from left to right: a wrong revision and an upper-case digest are refused, the
    // first sound import is taken, the same one again is harmless, and a different one is refused.
    expect([register(2, 'a'), register(1, 'A'), register(1, 'a'), register(1, 'a'), register(1, 'b')]).toEqual([
      false,
      false,
      true,
      true,
      false,
    ]);
    updates.health.decide('op', 'keep');
    // Read by a new coordinator, so both the decision and the import must have reached the
    // journal.
    expect(start().health.candidateSet('a')).toMatchObject({ state: 'accepted', imports: [{ pluginId: 'a' }] });
  });

  test('ends with its package, whose tombstone outlives the sweep while it keeps data', async () => {
    const { start, update, world, stored } = profile();
    const updates = start();
    const retired = await update(updates, 'op', { pluginId: 'b' });
    for (const [pluginId, retains] of [
      ['b', ['package', 'secrets']],
      ['a', []],
    ] as const) {
      // Called before the removal, in the order that an uninstall needs, because the tombstone is
      // made from the row of the package.
      updates.bury(`remove-${pluginId}`, pluginId, retains);
      await update(updates, `remove-${pluginId}`, { pluginId, removed: true }, 'uninstall');
    }
    // No operation is live and the time is as late as it can be, so whatever may be swept is
    // swept. Only the tombstone of `b` stays, as it retains data.
    updates.sweep(new Set(), Number.MAX_SAFE_INTEGER);
    expect([world.discarded, Object.keys(stored().tombstones)]).toEqual([[retired], ['installation-b']]);
  });
});

describe('the journal', () => {
  test('loses no row of another process, and a rollback is interrupted only when its process is dead', async () => {
    const { start, update, world, stored } = profile();
    // `claim` marks a row as belonging to the process `first`. `abandoned` answers which rows have
    // lost their process: none while it lives, all once it is dead.
    const instances = (isAlive: boolean): NonNullable<PluginUpdatePorts['instances']> => ({
      claim: (row) => ({ ...row, instance: 'first' }),
      abandoned: (rows) => (isAlive ? [] : [...rows]),
    });
    // The rollback never finishes, so it stays pending like one whose process is still at work.
    const [first, second] = [start({ instances: instances(true), rollBack: () => new Promise(() => {}) }), start()];
    await update(second, 'two', { pluginId: 'b' });
    world.resumes = 'failed';
    await update(first, 'one', { pluginId: 'a' });
    second.admit('three', 'b');
    // Constructing a coordinator already loads the health windows, so starting one is enough to
    // judge the pending rollback.
    start({ instances: instances(true) });
    // The updates took the revisions 1 and 2 and the rollback 3. The rows of both coordinators are
    // there, although each wrote the file in turn.
    expect(stored()).toMatchObject({
      revision: 3,
      open: [{ opId: 'three' }],
      health: [{}, {}],
      rollbacks: [{ state: 'pending' }],
    });
    start({ instances: instances(false) });
    expect(stored().rollbacks).toMatchObject([{ state: 'active-degraded', code: 'rollback_interrupted' }]);
  });

  // A version from the future and a text cut off in the middle. Neither may be overwritten, as the
  // content could still be needed.
  test.each(['{ "schemaVersion": 99 }', '{ "schemaV'])('%s is left alone, and stops updates', (text) => {
    const { start, file } = profile();
    writeFileSync(file, text);
    const updates = start();
    expect(updates.admit('op', 'a')).toMatchObject({ code: 'update_journal_unreadable' });
    updates.sweep(new Set(), 0);
    expect(readFileSync(file, 'utf8')).toBe(text);
  });

  test('is not made by a start or a plain install', async () => {
    const { start, file } = profile();
    const updates = start();
    // With no records or tombstones the sweep returns before it changes anything, and an operation
    // without a record commits without one.
    updates.sweep(new Set(), 0);
    await commitPluginInstalledSet({ opId: 'op', updates, journal: { pending: () => [], commit: () => 1 } });
    expect(existsSync(file)).toBe(false);
  });

  test('carries a handover across a crash between the two commits, unless it was changed', async () => {
    const { start, folder, file } = profile();
    const lists = {
      installationId: 'installation-a',
      selections: { carry: [], drop: [{ key: 'choice', revision: 4 }] },
      schedules: { carry: [], disable: [] },
      automations: { review: [] },
    };
    // The digest covers the lists, so a later change to any of them can be noticed when the
    // handover is replayed.
    const handover: PluginUpdateHandover = { schemaVersion: 1, ...lists, digest: handoverDigest(lists) };
    const crashing = start();
    crashing.admit('op', 'a');
    const journal = {
      pending: () => [{ opId: 'op', kind: 'update', pluginId: 'a', target: '', retired: folder }],
      // The update journal has been marked as committed when this throws, which is the gap between
      // the two commits.
      commit: (): number => expect.unreachable('power is gone'),
    };
    const commit = commitPluginInstalledSet({
      opId: 'op',
      journal,
      updates: crashing,
      handover: { compose: () => handover },
    });
    await expect(commit).rejects.toThrow('power is gone');

    const text = readFileSync(file, 'utf8');
    const apply = vi.fn<() => void>();
    // Changes a key inside the stored handover and leaves its digest as it was, so the two no
    // longer match.
    writeFileSync(file, text.replace('choice', 'other'));
    await expect(start({ handover: { apply } }).replayCommittedHandovers()).rejects.toThrow(
      'plugin_update_handover_invalid',
    );
    writeFileSync(file, text);
    // Without a port to apply it the replay fails, but the record stays, so a later start can
    // still finish.
    await expect(start().replayCommittedHandovers()).rejects.toThrow('plugin_update_handover_unavailable');
    const updates = start({ handover: { apply } });
    expect(updates.resume('op', 'a', { now: 0, previousSetIntact: true }).action).toBe('roll-forward');
    // The first replay applies the handover and drops the record, so the second finds nothing to
    // do.
    expect([await updates.replayCommittedHandovers(), await updates.replayCommittedHandovers()]).toEqual([1, 0]);
    expect(apply.mock.calls).toEqual([[handover]]);
  });

  test('finishes an acknowledged update after a crash only while it takes away the same', async () => {
    const { start, folder, world } = profile();
    const [previous, candidate] = [world.rows[0]!, { pluginId: 'a', offers: [] }];
    const crashing = start();
    crashing.admit('op', 'a', candidate);
    await crashing.barrier('op');
    // Only `staging` and `retired` are created: the old package was moved away and the new one has
    // not reached `target`.
    const paths = { target: join(folder, 'a'), staging: join(folder, 'a.tmp'), retired: join(folder, 'a.old') };
    for (const path of [paths.staging, paths.retired]) mkdirSync(path);
    const evidence = pluginUpdateResumeEvidenceAt(paths, (path) => (path === paths.retired ? previous : candidate));
    const resume = () => start().resume('op', 'a', { ...evidence, now: 0, previousSetIntact: true });
    // Takes out the row of `a`, as its folder is missing at this point. The loss for `b` has to be
    // worked out from the evidence.
    world.rows = world.rows.slice(1);
    expect(resume().action).toBe('roll-forward');
    // Now `c` would lose the service too, which the person never saw, so the old acknowledgement
    // no longer covers the update.
    world.rows.push(installedRow('c', { needs: [service('s', { optional: true })] }));
    expect(resume()).toMatchObject({ action: 'roll-back', code: 'update_disclosure_stale' });
  });
});
