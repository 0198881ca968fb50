/** The ways of a reviewed change that leave the person's files alone. */
import type {
  LeaseAnswer,
  LeaseCommitProposal,
  LeasePushOutcome,
  LeasePushProposal,
} from '#contracts/shared/ai-tasks/leases.ts';
import { GENERATION_GONE, leaseFailure, leaseSuccess, NO_SUCH_LEASE, wrongState } from '../answers.ts';
import type { LeaseOutcome, LeaseOwner, LeaseRecord } from '../contract.ts';
import type { LeaseCore } from '../core.ts';
import { commitLeaseChangeSet, leaseDeliveryRef } from './commit.ts';
import { LeaseDeliveryError, resolveRef } from './git-answers.ts';
import type { PersonGit } from './person-git.ts';
import { pushLeaseCommit, remoteRefCommit } from './push.ts';

/**
 * `commits` and `pushes` hold finished deliveries, `prepared` a commit whose ref may or may not
 * have been made. Each maps a proposal digest to a commit.
 */
type Memory = keyof NonNullable<LeaseRecord['delivery']>;

const NO_MEMORY: NonNullable<LeaseRecord['delivery']> = { commits: {}, pushes: {} };

export interface LeaseDeliveryPorts {
  /** Null on a machine without Git. */
  readonly person: PersonGit | null;
  /**
   * Called just before something changes in the person's repository or on the remote, so a refusal
   * by the earlier checks never reports an effect.
   */
  readonly onDispatchedEffect: (pluginId: string) => unknown;
}

/**
 * Commit and push take the same path: the remembered answer first, then the common check, then the
 * work, then the note of its result. That order makes a repeated proposal harmless, because it
 * gets its old answer even if the lease has moved on since.
 */
export class LeaseDeliveries {
  readonly #core: LeaseCore;
  readonly #ports: LeaseDeliveryPorts;

  constructor(core: LeaseCore, ports: LeaseDeliveryPorts) {
    this.#core = core;
    this.#ports = ports;
  }

  async commit(
    owner: LeaseOwner,
    leaseId: string,
    proposal: LeaseCommitProposal,
  ): Promise<LeaseAnswer<{ readonly commit: string }>> {
    return await this.#core.ownedSerial(owner, leaseId, async (record) => {
      // A lease that belongs to a workstream can be committed only by a proposal that names the
      // same one.
      if (record.workstreamId && record.workstreamId !== proposal.workstreamId) {
        return leaseFailure('workspace_workstream_retained', 'the exact workstream must deliver this lease');
      }
      const remembered = rememberedOf(record, 'commits', proposal.proposalDigest);
      if (remembered !== undefined) return leaseSuccess({ commit: remembered });
      const refusal = this.deliveryCheck(record, proposal);
      if (refusal) return leaseFailure(refusal.code, refusal.detail);
      const snapshot = await this.#core.snapshot(record);
      if (!snapshot) return GENERATION_GONE;
      const { branch, refMode, message } = proposal;
      const { originRoot, baseCommit, changeSet, taskId } = record;
      // The delivery check has already made sure that both gits are there, which the assertions
      // here and below rely on.
      const git = this.#core.git()!;
      const ref = leaseDeliveryRef(refMode, branch, taskId);
      return await delivering('git_commit_failed', async () => {
        const prepared = rememberedOf(record, 'prepared', proposal.proposalDigest);
        // An earlier run got as far as the ref but not to the final note. Only a ref that still
        // names the prepared commit counts; otherwise the commit is made again.
        if (prepared !== undefined && (await resolveRef(git, originRoot, ref)) === prepared) {
          await this.#remember(record, 'commits', proposal.proposalDigest, prepared);
          return { commit: prepared };
        }
        // Holds the newest version of the record. Writing the last note from the old one would
        // drop the `prepared` entry that was added in between.
        let latest = record;
        const commit = await commitLeaseChangeSet({
          git,
          person: this.#ports.person!,
          originRoot,
          baseCommit,
          snapshot,
          changeSet: changeSet!,
          indexFile: this.#core.records.indexFileOf(leaseId),
          branch,
          refMode,
          message,
          ref,
          beforeMutation: () => this.#ports.onDispatchedEffect(owner.pluginId),
          // The note must be on disk before the ref exists. If this write fails, the commit fails
          // too, and no ref is left that the record knows nothing of.
          beforeRef: async (made) => {
            latest = await this.#remember(record, 'prepared', proposal.proposalDigest, made);
          },
        });
        // The commit is made, whatever becomes of this: a replay finds it by its ref.
        await this.#remember(latest, 'commits', proposal.proposalDigest, commit).catch(() => undefined);
        return { commit };
      });
    });
  }

  async push(
    owner: LeaseOwner,
    leaseId: string,
    proposal: LeasePushProposal,
  ): Promise<LeaseAnswer<{ readonly remoteCommit: string }>> {
    return await this.#core.ownedSerial(owner, leaseId, async (record) => {
      // A push that is remembered is not looked up on the remote again, so the answer says what
      // was reached then, not what is there now.
      const remembered = rememberedOf(record, 'pushes', proposal.proposalDigest);
      if (remembered !== undefined) return leaseSuccess({ remoteCommit: remembered });
      const refusal = this.deliveryCheck(record, proposal);
      if (refusal) return leaseFailure(refusal.code, refusal.detail);
      const { branch, refMode, remoteRef, proposalDigest } = proposal;
      // The proposal names its target twice, and both must agree: for branch `topic` only
      // `refs/heads/topic` will do.
      if (remoteRef !== `refs/heads/${branch}`) {
        return leaseFailure('git_push_proposal_invalid', 'the remote ref is not the proposal branch');
      }
      const { originRoot, baseCommit, taskId } = record;
      return await delivering('git_push_uncertain', async () => {
        const remoteCommit = await pushLeaseCommit({
          ...proposal,
          git: this.#core.git()!,
          person: this.#ports.person!,
          originRoot,
          baseCommit,
          localRef: leaseDeliveryRef(refMode, branch, taskId),
          beforePush: () => this.#ports.onDispatchedEffect(owner.pluginId),
        });
        // Unlike in `commit`, a failure here is not swallowed: the answer becomes
        // `git_push_uncertain`, and `reconcilePush` can settle it by reading the remote.
        await this.#remember(record, 'pushes', proposalDigest, remoteCommit);
        return { remoteCommit };
      });
    });
  }

  async reconcilePush(
    owner: LeaseOwner,
    leaseId: string,
    proposal: LeasePushProposal,
  ): Promise<LeaseAnswer<LeasePushOutcome>> {
    // This runs outside the lease's serial queue and changes no record, so it loads and looks up
    // the lease by itself.
    await this.#core.load();
    const record = this.#core.owned(owner, leaseId);
    if (!record) return NO_SUCH_LEASE;
    const refusal = this.deliveryCheck(record, proposal);
    if (refusal) {
      const isStale = refusal.code === 'worktree_artifact_changed';
      return leaseFailure(isStale ? 'git_push_reconciliation_stale' : refusal.code, refusal.detail);
    }
    const { remote, remoteRef, commit } = proposal;
    // A remote that can't be read becomes null and so `unknown`. Only a successful read without
    // the branch may say `not_found`.
    const held = await remoteRefCommit(this.#ports.person!, record.originRoot, remote, remoteRef).catch(() => null);
    if (held === commit) return leaseSuccess({ outcome: 'succeeded', remoteCommit: held });
    return leaseSuccess({ outcome: held === 'missing' ? 'not_found' : 'unknown', remoteCommit: null });
  }

  /**
   * Null means that the delivery may go on. The backend and the state come first, so a lease of
   * the wrong kind is told so even on a machine without Git.
   */
  deliveryCheck(
    { backend, mode, state, changeSet }: LeaseRecord,
    { artifactDigest }: { readonly artifactDigest?: string },
  ): LeaseOutcome | null {
    const unavailable = 'workspace_delivery_unavailable';
    if (backend !== 'host' || mode !== 'isolated') {
      return { code: unavailable, detail: 'only a host isolated lease delivers a commit' };
    }
    if (state !== 'awaiting-review' || !changeSet) return wrongState(state);
    if (artifactDigest !== changeSet.digest) {
      return { code: 'worktree_artifact_changed', detail: 'the proposal is not about the reviewed change set' };
    }
    const hasGit = this.#core.git() !== null && this.#ports.person !== null;
    return hasGit ? null : { code: unavailable, detail: 'no Git to deliver with on this machine' };
  }

  /**
   * Answers the record as written; a caller that writes again must go on from that one.
   */
  async #remember(record: LeaseRecord, kind: Memory, digest: string, commit: string): Promise<LeaseRecord> {
    const delivery = record.delivery ?? NO_MEMORY;
    // Both levels are copied, so a new entry keeps the others: with `a` under `commits`, noting
    // `b` under `prepared` leaves `a` in place.
    return await this.#core.write(record, {
      delivery: { ...delivery, [kind]: { ...delivery[kind], [digest]: commit } },
    });
  }
}

function rememberedOf({ delivery }: LeaseRecord, kind: Memory, digest: string): string | undefined {
  const memory = delivery?.[kind] ?? {};
  // The digest comes from the caller. A plain lookup of `constructor` would find the inherited
  // function and take it for a commit.
  return Object.hasOwn(memory, digest) ? memory[digest] : undefined;
}

/**
 * Turns a thrown error into a failed answer. A delivery error keeps its own code, and anything
 * else gets the fallback of the calling method.
 */
async function delivering<Value>(code: string, work: () => Promise<Value>): Promise<LeaseAnswer<Value>> {
  try {
    return leaseSuccess(await work());
  } catch (error) {
    return leaseFailure(error instanceof LeaseDeliveryError ? error.code : code, (error as Error).message);
  }
}
