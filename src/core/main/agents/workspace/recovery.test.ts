/*
 * Cuts an apply and a discard short at one step after another and checks that a new host on the
 * same store brings the lease to a consistent end. A lease that has already been reviewed is
 * written to the disk by hand, so the tests begin right at the apply or discard. Two further tests
 * cover a session's apply whose fate the ledger decides, and copies whose lease record is missing
 * or damaged. Each host must be disposed before its successor is used, since they share one store.
 */
import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { LeaseApplyRequest, LeaseRecoveryAction } from '#contracts/shared/ai-tasks/leases.ts';
import { crashBeforeEachStep } from '../../filesystem/testing/crash-steps.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { applyChangeSet } from '../containment/apply/apply.ts';
import { heldApply, identityOf, readTree, type Tree } from '../containment/apply/testing.ts';
import type { ApplyInput } from '../containment/apply/contract.ts';
import { SNAPSHOT_BACKEND_CATALOGUE } from '../containment/snapshot/limits.ts';
import { storedSnapshotText } from '../containment/snapshot/stored-snapshot.ts';
import { AgentWorkspaceLeaseHost } from './host.ts';
import { AGENT_WORKSPACE_LEASE_FORMAT } from './records.ts';
import { OWNER, TestLeases, valueOf } from './testing.ts';

/**
 * An entry is the file's mode and its text. From here to AFTER the four kinds of change occur once
 * each: a.ts gets new text and keeps 600, gone.ts is deleted, new/deep/b.ts appears in folders
 * that did not exist, and run.sh changes its mode from 644 to 755 with the same text.
 */
const BEFORE: Tree = { 'a.ts': '600 one', 'gone.ts': '644 gone', 'run.sh': '644 run' };
const AFTER: Tree = { 'a.ts': '600 two', 'new/deep/b.ts': '644 new', 'run.sh': '755 run' };
const LEASE = `wl-${'1'.repeat(32)}`;

/**
 * What the crash helper carries from prepare to operate and verify. The host in it is the one that
 * gets cut short; verify starts its own.
 */
interface World {
  readonly storeRoot: string;
  readonly input: ApplyInput;
  readonly reviewed: LeaseApplyRequest;
  host: AgentWorkspaceLeaseHost;
}

/** A reviewed lease over a project whose Git is a stand-in, so that a test can run hundreds of applies. */
async function reviewedLease(storeRoot: string): Promise<World> {
  // Makes the project, its private copy and the change set between the two trees. The record below
  // takes its paths, policy and generation from this one result, so that record and copy describe
  // the same project.
  const input = await heldApply(storeRoot, LEASE, BEFORE, AFTER);
  const { originRoot, snapshot, changeSet, capture } = input;
  const directory = path.join(storeRoot, 'leases');
  mkdirSync(directory);
  writeFileSync(path.join(directory, `${LEASE}.snapshot.json`), storedSnapshotText(snapshot));
  const record = {
    format: AGENT_WORKSPACE_LEASE_FORMAT,
    leaseId: LEASE,
    owner: OWNER,
    taskId: 'task',
    attemptId: 'attempt',
    workspaceId: 'workspace',
    mode: 'isolated',
    backend: 'host',
    state: 'awaiting-review',
    revision: 3,
    updatedAt: '',
    automation: false,
    originRoot,
    originIdentity: identityOf(originRoot),
    baseCommit: capture.baseCommit,
    readScope: capture.readScope,
    changePolicy: capture.changePolicy,
    generationId: snapshot.layout.id,
    backendCatalogue: SNAPSHOT_BACKEND_CATALOGUE,
    writes: 0,
    intent: null,
    resumeOperation: null,
    outcome: null,
    changeSet,
    rejected: null,
    recovery: null,
    apply: null,
  };
  // Snapshot and record are both on the disk before the host is made at the end, because a host
  // learns of its leases from the store.
  writeFileSync(path.join(directory, `${LEASE}.json`), JSON.stringify(record));
  // Revision 3 and the digest repeat what the record holds, so the request speaks of exactly the
  // change set that awaits review.
  const reviewed = { revision: 3, reviewedDigest: changeSet.digest, idempotencyKey: 'key' };
  return { storeRoot, input, reviewed, host: start(storeRoot, input) };
}

/**
 * Serves for the first host and for the one after the crash. Both get the same store and the same
 * Git, so a difference in what they see comes from the disk.
 */
function start(storeRoot: string, { capture }: ApplyInput): AgentWorkspaceLeaseHost {
  return new AgentWorkspaceLeaseHost({ storeRoot, git: capture.git, person: null });
}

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
        let view = valueOf(await host.status(OWNER, LEASE));
        const before = view.state;
        ends.add(before);
        if (view.state === 'recovery-required') {
          wanted = wanted === 'continue-apply' ? 'rollback-apply' : 'continue-apply';
          expect(view.recovery).toContain(wanted);
          view = valueOf(await host.resolveRecovery(OWNER, LEASE, wanted));
          expect(view.applied).toBe(wanted === 'continue-apply');
          ends.add(wanted);
        }
        expect(readTree(input.originRoot)).toEqual(view.applied ? AFTER : BEFORE);
        // Files and state have to tell the same story: a changed project belongs to a closed
        // lease, an untouched one to a lease that can still be reviewed. A mixture of old and new
        // files fails the line above.
        expect(view.state).toBe(view.applied ? 'closed' : 'awaiting-review');
        // After either way back the same change can be applied again.
        if (view.applied || again.has(before)) return;
        again.add(before);
        const reviewed = { ...world.reviewed, revision: view.revision };
        expect(valueOf(await host.apply(OWNER, LEASE, reviewed, { confirmVisibleReview })).applied).toBe(true);
        expect(readTree(input.originRoot)).toEqual(AFTER);
        const stored = readdirSync(path.join(storeRoot, 'leases')).filter((name) => name.startsWith(LEASE));
        // The record itself stays. The snapshot file and the apply journal, whose names begin with
        // the same lease id, must be gone after a finished apply.
        expect(stored).toEqual([`${LEASE}.json`]);
      } finally {
        host.dispose();
      }
    },
  });
  const all = ['awaiting-review', 'closed', 'continue-apply', 'recovery-required', 'rollback-apply'];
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
      // Either end is fine after a crash, depending on whether the discard had been recorded by
      // then. A run that was not cut short has to reach 'closed', as the next check demands.
      expect(['awaiting-review', 'closed']).toContain(state);
      if (!crashed) expect(state).toBe('closed');
      const generations = readdirSync(path.join(storeRoot, 'generations')).filter((name) => name.startsWith('g-'));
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
  // Throws at the point just before the commit, so the ledger's answer is left to decide:
  // 'committed' must end with the AFTER files, 'unchanged' with the BEFORE files.
  const beforeCommit = (): never => {
    throw new Error('the host dies here');
  };
  const checkpoint: ApplyInput = { ...input, publication, beforeCommit };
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
  // Settling clears the checkpoint and so writes a new revision, which is what recover() counts.
  expect((await host.recover()).settled).toBe(1);
  host.dispose();
  // The ledger is asked once, and with the whole publication. The new host was never given it, so
  // it must have come from the disk.
  expect(asked).toEqual([publication]);
  expect(readTree(input.originRoot)).toEqual(expected);
});

test('a start forgets leases that never became ready, and spares the copy behind an unreadable one in an apply', async () => {
  const leases = new TestLeases({ 'a.txt': 'one' });
  const { leaseId } = await leases.open();
  const generations = path.join(leases.storeRoot, 'generations');
  const [kept] = readdirSync(generations);
  const file = path.join(leases.storeRoot, 'leases', `${leaseId}.json`);
  // A second lease whose host died while it was opened.
  const boundary = { armed: true };
  const dying = leases.start({
    // Failing just before the 'ready' step leaves the second lease without ever having become
    // ready.
    observe(step, side) {
      if (boundary.armed && step === 'ready:-' && side === 'before') throw new Error('died');
    },
  });
  leases.host.dispose();
  leases.host = dying;
  await expect(leases.open({ attemptId: 'second' })).rejects.toThrow('died');
  writeFileSync(file, '{');
  writeFileSync(file.replace('.json', '.apply.json'), '{}');
  expect(await leases.restart().recover()).toEqual({ settled: 0, cleanupUncertain: [kept] });
  rmSync(file.replace('.json', '.apply.json'));
  // With the journal file gone nothing speaks for the copy any more. The sweep removes it, and the
  // 1 in settled is that removal.
  expect(await leases.restart().recover()).toEqual({ settled: 1, cleanupUncertain: [] });
  expect(readdirSync(generations)).toEqual([]);
});
