/** For tests that end the host within an apply, also as a process of its own: so it may import no test runner. */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { LeaseApplyRequest } from '#contracts/shared/ai-tasks/leases.ts';
import type { ApplyInput } from '../../containment/apply/contract.ts';
import { heldApply, identityOf, type Tree } from '../../containment/apply/testing.ts';
import { SNAPSHOT_BACKEND_CATALOGUE } from '../../containment/snapshot/limits.ts';
import { storedSnapshotText } from '../../containment/snapshot/stored-snapshot.ts';
import type { LeaseOwner } from '../contract.ts';
import { AgentWorkspaceLeaseHost } from '../host.ts';
import { AGENT_WORKSPACE_LEASE_FORMAT } from '../records.ts';

export const OWNER: LeaseOwner = { pluginId: 'sample.agent', installationId: 'installation-1' };
/**
 * Between the two trees lies one change of each kind: new content in `a.ts`, a removed `gone.ts`,
 * a file in two new folders, and `run.sh`, which changes its permissions from 644 to 755 and
 * nothing else.
 */
export const BEFORE: Tree = { 'a.ts': '600 one', 'gone.ts': '644 gone', 'run.sh': '644 run' };
export const AFTER: Tree = { 'a.ts': '600 two', 'new/deep/b.ts': '644 new', 'run.sh': '755 run' };
/**
 * Has the shape of a real id, `wl-` and 32 hexadecimal digits. It is fixed, so the apply process
 * knows it without being told.
 */
export const LEASE = `wl-${'1'.repeat(32)}`;

/**
 * `host` can be replaced, so a test may dispose it and put a new one over the same store.
 */
export interface ReviewedLease {
  readonly storeRoot: string;
  readonly input: ApplyInput;
  readonly reviewed: LeaseApplyRequest;
  host: AgentWorkspaceLeaseHost;
}

/** A reviewed lease over a project whose Git is a stand-in, so that a test can run hundreds of applies. */
export async function reviewedLease(storeRoot: string): Promise<ReviewedLease> {
  const input = await heldApply(storeRoot, LEASE, BEFORE, AFTER);
  const { originRoot, snapshot, changeSet, capture } = input;
  const directory = path.join(storeRoot, 'leases');
  mkdirSync(directory);
  // The snapshot and the record are written by hand, in the places where a host looks for them.
  // Both must be there before startLeaseHost runs at the end.
  writeFileSync(path.join(directory, `${LEASE}.snapshot.json`), storedSnapshotText(snapshot));
  // The lease stands right before its apply: reviewed content in `changeSet`, while `intent`,
  // `apply` and `recovery` are still null. An apply that is cut short therefore leaves its own
  // traces and no older ones.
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
  writeFileSync(path.join(directory, `${LEASE}.json`), JSON.stringify(record));
  // The revision must equal the record's and the digest that of its change set. The apply process
  // builds the same request from its arguments, with the same 3 and the same key.
  const reviewed = { revision: 3, reviewedDigest: changeSet.digest, idempotencyKey: 'key' };
  return { storeRoot, input, reviewed, host: startLeaseHost(storeRoot, input) };
}

/**
 * Takes just the Git out of the capture. Any number of hosts can be started over one store in
 * turn, which is how a test plays a restart.
 */
export function startLeaseHost(storeRoot: string, { capture }: Pick<ApplyInput, 'capture'>): AgentWorkspaceLeaseHost {
  return new AgentWorkspaceLeaseHost({ storeRoot, git: capture.git, person: null });
}
