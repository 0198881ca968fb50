/*
 * Stops an apply and a discard of a reviewed lease at one step after another, then starts a second
 * host on the same store and checks that project files, lease state and stored copies agree. The
 * crash helper drives the first two tests: prepare builds the lease, operate works on the first
 * host, and verify looks through the second. The later tests make their own crash, by throwing out
 * of a session checkpoint or while a lease opens, and then call recover() themselves. What the
 * second host knows of the first comes from the disk.
 */
import { readdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import type { LeaseRecoveryAction } from '#contracts/shared/ai-tasks/leases.ts';
import { crashBeforeEachStep } from '../../filesystem/testing/crash-steps.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { applyChangeSet } from '../containment/apply/apply.ts';
import { readTree } from '../containment/apply/testing.ts';
import type { ApplyInput } from '../containment/apply/contract.ts';
import { AgentWorkspaceLeaseHost } from './host.ts';
import { AFTER, BEFORE, LEASE, reviewedLease, startLeaseHost as start } from './kills/reviewed-lease.ts';
import { OWNER, TestLeases, valueOf } from './testing.ts';

// Each runs hundreds of applies, and every step of them waits for the disk.
vi.setConfig({ testTimeout: 300_000 });

/**
 * Says yes at once, so no question to a person can hold up an apply here.
 */
const confirmVisibleReview = () => true;

test('an apply that was killed before any step is finished at the next start, or as its owner chooses', async () => {
  const ends = new Set<string>();
  const again = new Set<string>();
  let wanted: LeaseRecoveryAction = 'continue-apply';
  await crashBeforeEachStep({
    prepare: reviewedLease,
    operate: async ({ host, reviewed }) => valueOf(await host.apply(OWNER, LEASE, reviewed, { confirmVisibleReview })),
    async verify(world) {
      const { storeRoot, input } = world;
      world.host.dispose();
      const host = start(storeRoot, input);
      try {
        // No recover() is called here. The first status after the start must already show a
        // settled lease, which is why 'applying' is missing from the list at the end of this test.
        let view = valueOf(await host.status(OWNER, LEASE));
        const before = view.state;
        ends.add(before);
        if (view.state === 'recovery-required') {
          // The choice flips before it is used: the first lease that needs an answer is rolled
          // back, the second continued, the third rolled back again. Both ways are thus tried
          // without a second run over the steps.
          wanted = wanted === 'continue-apply' ? 'rollback-apply' : 'continue-apply';
          expect(view.recovery).toContain(wanted);
          view = valueOf(await host.resolveRecovery(OWNER, LEASE, wanted));
          expect(view.applied).toBe(wanted === 'continue-apply');
          ends.add(wanted);
        }
        expect(readTree(input.originRoot)).toEqual(view.applied ? AFTER : BEFORE);
        expect(view.state).toBe(view.applied ? 'closed' : 'awaiting-review');
        // After either way back the same change can be applied again.
        if (view.applied || again.has(before)) return;
        again.add(before);
        // Recovery may have written the record since the review, so the request takes the revision
        // from the latest view. The digest and the key stay as they were.
        const reviewed = { ...world.reviewed, revision: view.revision };
        expect(valueOf(await host.apply(OWNER, LEASE, reviewed, { confirmVisibleReview })).applied).toBe(true);
        expect(readTree(input.originRoot)).toEqual(AFTER);
        const stored = readdirSync(path.join(storeRoot, 'leases')).filter((name) => name.startsWith(LEASE));
        expect(stored).toEqual([`${LEASE}.json`]);
      } finally {
        host.dispose();
      }
    },
  });
  const all = ['awaiting-review', 'closed', 'continue-apply', 'recovery-required', 'rollback-apply'];
  // Guards the test itself. If no crash led to 'recovery-required', for instance, the branch above
  // would be skipped and the checks would still pass.
  expect([...ends].toSorted()).toEqual(all);
});

test('a discard that was killed before any step ends at the next start', async () => {
  await crashBeforeEachStep({
    prepare: reviewedLease,
    operate: async ({ host }) => valueOf(await host.discard(OWNER, LEASE)),
    async verify({ host: dead, storeRoot, input }, crashed) {
      dead.dispose();
      const host = start(storeRoot, input);
      const { state } = valueOf(await host.status(OWNER, LEASE));
      host.dispose();
      expect(['awaiting-review', 'closed']).toContain(state);
      if (!crashed) expect(state).toBe('closed');
      const generations = readdirSync(path.join(storeRoot, 'generations')).filter((name) => name.startsWith('g-'));
      // A discard takes the copy with it, so 'closed' goes with no folder and 'awaiting-review'
      // with exactly one. A closed lease with a copy left over fails here.
      expect(generations).toHaveLength(state === 'closed' ? 0 : 1);
      expect(readTree(input.originRoot)).toEqual(BEFORE);
    },
  });
});

test.each([
  ['committed', AFTER],
  ['unchanged', BEFORE],
] as const)("a session's apply that stopped beside a %s ledger is settled by it", async (outcome, expected) => {
  const { host: dead, storeRoot, input } = await reviewedLease(temporaryFolder());
  const digest = (letter: string): string => letter.repeat(64);
  const publication = {
    format: 'agent-review-publication@1',
    ownerId: 'owner',
    projectKey: 'project',
    taskId: 'task',
    entries: [{ id: 'group', before: digest('a'), after: digest('b') }],
  } as const;
  const beforeCommit = (): never => {
    throw new Error('the host dies here');
  };
  const checkpoint: ApplyInput = { ...input, publication, beforeCommit };
  // The checkpoint is stored before the callback runs, and it stays on the record as long as the
  // apply's journal can still be read. That is what the next host finds.
  await expect(
    dead.runSessionCheckpoint(OWNER, LEASE, checkpoint, async () => {
      await applyChangeSet(checkpoint);
    }),
  ).rejects.toThrow('dies here');
  dead.dispose();
  const asked: unknown[] = [];
  const host = new AgentWorkspaceLeaseHost({
    storeRoot,
    git: input.capture.git,
    person: null,
    async publicationOutcome(given) {
      asked.push(given);
      return outcome;
    },
  });
  expect((await host.recover()).settled).toBe(1);
  host.dispose();
  expect(asked).toEqual([publication]);
  expect(readTree(input.originRoot)).toEqual(expected);
});

test('a start forgets leases that never became ready, and spares the copy behind an unreadable one in an apply', async () => {
  const leases = new TestLeases({ 'a.txt': 'one' });
  const { leaseId } = await leases.open();
  const generations = path.join(leases.storeRoot, 'generations');
  // Read before the second lease opens, while the first lease's copy is the one entry in the
  // folder.
  const [kept] = readdirSync(generations);
  const file = path.join(leases.storeRoot, 'leases', `${leaseId}.json`);
  // A second lease whose host died while it was opened.
  const boundary = { armed: true };
  const dying = leases.start({
    observe(step, side) {
      if (boundary.armed && step === 'ready:-' && side === 'before') throw new Error('died');
    },
  });
  leases.host.dispose();
  leases.host = dying;
  await expect(leases.open({ attemptId: 'second' })).rejects.toThrow('died');
  writeFileSync(file, '{');
  writeFileSync(file.replace('.json', '.apply.json'), '{}');
  // The broken record can't say what state the lease was in, but an '.apply.json' beside it hints
  // at an unfinished apply. The copy may be the way back, so it is reported and not removed.
  expect(await leases.restart().recover()).toEqual({ settled: 0, cleanupUncertain: [kept] });
  rmSync(file.replace('.json', '.apply.json'));
  expect(await leases.restart().recover()).toEqual({ settled: 1, cleanupUncertain: [] });
  expect(readdirSync(generations)).toEqual([]);
});
