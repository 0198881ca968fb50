/** Leases as agents' sessions and the tools of the IDE use them. It throws what it refuses, with the code as the message. */
import type { LeaseAnswer, LeaseView } from '#contracts/shared/ai-tasks/leases.ts';
import type { AgentChangePolicy } from '#contracts/shared/ai-tasks/changes/policy.ts';
import { isSameFsPath } from '../../platform/paths/comparable-path.ts';
import { readGenerationReceipt } from '../containment/snapshot/generations.ts';
import { SNAPSHOT_BACKEND_CATALOGUE } from '../containment/snapshot/limits.ts';
import { INVALID_LEASE, leaseError, leaseSuccess } from './answers.ts';
import type {
  BaselineRetirement,
  LeaseAuthority,
  LeaseOwner,
  LeaseRecord,
  SessionAttemptBinding,
  SessionLeaseExpectation,
  SessionWorkspace,
} from './contract.ts';
import type { LeaseCore } from './core.ts';
import { captureOf, type LeaseOpenings, originKeyOf, placeOf } from './opening.ts';
import { isLiveAgentWorkspaceState, isMutableBeforeScan, isReadable } from './states.ts';

/**
 * Both are called while the serial section of the lease is held: capture from
 * captureSessionBaseline, discard from retireSessionBaselines.
 */
export interface SessionWorkspacePorts {
  readonly openings: Pick<LeaseOpenings, 'capture'>;
  readonly discard: (record: LeaseRecord) => Promise<LeaseAnswer<LeaseView>>;
}

const UNAVAILABLE = 'workspace_session_unavailable';
const STALE_BASELINE = 'workspace_session_baseline_stale';
const CLEANUP_UNCERTAIN = 'workspace_cleanup_uncertain';

/**
 * Turns a refused answer into the error that callers here expect. Only the code survives; the
 * detail of the answer is dropped.
 */
function valueOf<Value>(answer: LeaseAnswer<Value>): Value {
  if (!answer.ok) throw leaseError(answer.code);
  return answer.value;
}

/**
 * Lookups check a lease once and throw. Methods that change a lease wait for its serial section
 * and check again inside, because the record may have moved on while they waited.
 */
export class LeaseSessionWorkspace {
  readonly #core: LeaseCore;
  readonly #ports: SessionWorkspacePorts;

  constructor(core: LeaseCore, ports: SessionWorkspacePorts) {
    this.#core = core;
    this.#ports = ports;
  }

  /**
   * The load has to come first: owned answers at once from what the core holds, as isCurrent
   * relies on below.
   */
  async #owned(owner: LeaseOwner, leaseId: string): Promise<LeaseRecord | undefined> {
    await this.#core.load();
    return this.#core.owned(owner, leaseId);
  }

  async assertSessionLease(owner: LeaseOwner, leaseId: string, expected: SessionLeaseExpectation): Promise<LeaseView> {
    const record = await this.#owned(owner, leaseId);
    // A missing lease and one that differs in a single field end in the same code, so a caller
    // can't tell which it was. Readable means ready, running or awaiting-review.
    const isExpected =
      record !== undefined &&
      isOn(record, placeOf(expected.originRoot)) &&
      record.workspaceId === expected.workspaceId &&
      record.taskId === expected.taskId &&
      record.attemptId === expected.attemptId &&
      record.mode === expected.mode &&
      record.backend === 'host' &&
      isReadable(record.state);
    if (!isExpected) throw leaseError(INVALID_LEASE);
    return await this.#core.view(record);
  }

  /**
   * Null means that no workstream holds the lease. An ended or unknown lease throws instead,
   * through sessionAttemptBinding.
   */
  async sessionWorkstreamHolder(owner: LeaseOwner, leaseId: string): Promise<string | null> {
    return (await this.sessionAttemptBinding(owner, leaseId)).workstreamId;
  }

  async sessionAttemptBinding(owner: LeaseOwner, leaseId: string): Promise<SessionAttemptBinding> {
    const record = await this.#owned(owner, leaseId);
    // Live is wider than readable: a lease that is scanning or applying still has its binding,
    // while one that is discarded, cleanup-uncertain or closed throws.
    if (!record || !isLiveAgentWorkspaceState(record.state)) throw leaseError(INVALID_LEASE);
    const { taskId, attemptId, workstreamId = null } = record;
    return Object.freeze({ taskId, attemptId, workstreamId });
  }

  async ideAuthority(owner: LeaseOwner, leaseId: string): Promise<LeaseAuthority> {
    const record = await this.#owned(owner, leaseId);
    // Used twice: for the check right here and, through #authority, for each later call of
    // isCurrent. A lease in awaiting-review fails it, although sessions may still read that lease.
    const isUsable = (now: LeaseRecord | undefined): now is LeaseRecord =>
      now !== undefined && now.backend === 'host' && isMutableBeforeScan(now.state);
    if (!isUsable(record)) throw leaseError('ide_lease_unavailable');
    return this.#authority(owner, record, isUsable);
  }

  async ideVerificationAuthority(owner: LeaseOwner, leaseId: string, artifactDigest: string): Promise<LeaseAuthority> {
    const record = await this.#owned(owner, leaseId);
    // The counterpart of ideAuthority for a lease under review. The digest ties the authority to
    // one scanned change set, so it lapses when the lease gets another one or goes back to
    // running.
    const isUsable = (now: LeaseRecord | undefined): now is LeaseRecord =>
      now?.backend === 'host' &&
      now.mode === 'isolated' &&
      now.state === 'awaiting-review' &&
      now.changeSet?.digest === artifactDigest &&
      now.changePolicy !== null;
    if (!isUsable(record)) throw leaseError('ide_verification_lease_unavailable');
    return this.#authority(owner, record, isUsable);
  }

  #authority(
    owner: LeaseOwner,
    record: LeaseRecord,
    isUsable: (now: LeaseRecord | undefined) => boolean,
  ): LeaseAuthority {
    // The revision is copied now, as the mark that isCurrent compares with. Taken at revision 7,
    // the authority is no longer current once the record stands at 8, even if its state still
    // fits.
    const { leaseId, originRoot, workspaceId, taskId, attemptId, mode, revision } = record;
    return Object.freeze({
      originRoot,
      workspaceId,
      taskId,
      attemptId,
      baseRevision: `git:${record.baseCommit}`,
      mode,
      readScope: [...record.readScope],
      writePolicy: record.changePolicy,
      revision,
      // Reads the core without loading, so it can be asked synchronously just before each use. A
      // lease that is gone gives undefined, which equals no revision and so answers false.
      isCurrent: () => {
        const now = this.#core.owned(owner, leaseId);
        return now?.revision === revision && isUsable(now);
      },
    });
  }

  async sessionWorkspace(
    owner: LeaseOwner,
    leaseId: string,
    directPolicy: AgentChangePolicy | null = null,
  ): Promise<SessionWorkspace> {
    let record = await this.#owned(owner, leaseId);
    const git = this.#core.git();
    // The policy of the lease wins; the one handed in serves only a lease that has none. With
    // neither, the session is refused.
    const changePolicy = record?.changePolicy ?? directPolicy;
    if (!record || record.backend !== 'host' || !git || !isReadable(record.state) || !changePolicy) {
      throw leaseError(UNAVAILABLE);
    }
    // A direct lease is captured only when a session first needs it. The record must be replaced
    // by the answer, since the old one still has no generation for the snapshot to be found by.
    if (record.mode === 'direct' && record.generationId === null) record = await this.captureSessionBaseline(record);
    const snapshot = await this.#core.snapshot(record);
    if (!snapshot) throw leaseError('workspace_snapshot_failed');
    // A session of an isolated lease works on the copy, so its origin and base commit become those
    // of the snapshot. They are spread after captureOf to override its values; for other modes the
    // spread adds nothing.
    const isIsolated = record.mode === 'isolated';
    const ownTree = { originRoot: snapshot.layout.workspace, baseCommit: snapshot.baselineCommit };
    return Object.freeze({
      snapshot,
      mode: isIsolated ? 'isolated' : 'direct',
      generationsRoot: this.#core.snapshots.generationsRoot,
      originIdentity: originKeyOf(record),
      capture: Object.freeze({ ...captureOf(record, git), ...(isIsolated && ownTree), changePolicy }),
    });
  }

  /** The project as it is when the first session of a direct lease begins. */
  async captureSessionBaseline({ leaseId }: LeaseRecord): Promise<LeaseRecord> {
    // Only the id is taken from the argument; the callback gets the record as it is when its turn
    // comes.
    const answer = await this.#core.serial(leaseId, async (record) => {
      // Of two first sessions that start together, the second finds the generation of the first
      // and shares it, so the baseline isn't captured twice.
      if (record.generationId !== null) return leaseSuccess(record);
      const git = this.#core.git();
      if (record.mode !== 'direct' || !isReadable(record.state) || !git) throw leaseError(UNAVAILABLE);
      // The generation is written into the lease from within the capture, together with the
      // backend catalogue it was made under.
      const pinned = await this.#ports.openings.capture(record, git, ({ layout }) =>
        this.#core.write(record, { generationId: layout.id, backendCatalogue: SNAPSHOT_BACKEND_CATALOGUE }),
      );
      return leaseSuccess(pinned);
    });
    return valueOf(answer);
  }

  async registerSessionBaseline(owner: LeaseOwner, leaseId: string, generationId: string): Promise<void> {
    const isHeld = (record: LeaseRecord | undefined): record is LeaseRecord =>
      record !== undefined && isLiveAgentWorkspaceState(record.state) && record.generationId === generationId;
    const record = await this.#owned(owner, leaseId);
    if (!isHeld(record)) throw leaseError(STALE_BASELINE);
    const snapshot = await this.#core.snapshot(record);
    const receipt = await readGenerationReceipt(this.#core.snapshots.generationsRoot, generationId);
    // Lease, snapshot and receipt must agree on one generation. The attemptId of a receipt is
    // compared with the lease id, not with the attempt of the task.
    if (!snapshot || receipt?.attemptId !== leaseId || receipt.id !== snapshot.receipt.id) {
      throw leaseError(STALE_BASELINE);
    }
    // An isolated lease needs no mark, as retireSessionBaselines passes over it. For a lease
    // already marked, the call is a harmless repeat.
    if (record.mode === 'isolated' || record.sessionBaseline) return;
    const answer = await this.#core.serial(leaseId, async () => {
      // The lease may have ended or changed its generation during the wait, so the mark goes on a
      // freshly read record.
      const now = this.#core.owned(owner, leaseId);
      if (!isHeld(now)) throw leaseError(STALE_BASELINE);
      if (!now.sessionBaseline) await this.#core.write(now, { sessionBaseline: true });
      return leaseSuccess(null);
    });
    valueOf(answer);
  }

  async retireSessionBaselines(owner: LeaseOwner, scope: BaselineRetirement): Promise<number> {
    const place = placeOf(scope.originRoot);
    if (!place) throw leaseError('workspace_input_stale');
    const { endedAttemptIds = [], liveTaskIds, reachableGenerations, workspaceId } = scope;
    // A live task protects its attempts except the ended ones. With liveTaskIds t1 and
    // endedAttemptIds a1, the lease of t1/a1 may go, t1/a2 stays, and a lease of t2 may go
    // whatever its attempt. A workstream or a reachable generation protects a lease in any case.
    const isUnreachable = (record: LeaseRecord): boolean =>
      record.sessionBaseline === true &&
      !record.workstreamId &&
      !(liveTaskIds.includes(record.taskId) && !endedAttemptIds.includes(record.attemptId)) &&
      record.generationId !== null &&
      !reachableGenerations.includes(record.generationId) &&
      isReadable(record.state);
    const candidates = (await this.#core.allOwned(owner)).filter(
      (record) =>
        record.backend === 'host' &&
        record.mode !== 'isolated' &&
        record.workspaceId === workspaceId &&
        isOn(record, place) &&
        isUnreachable(record),
    );
    let retired = 0;
    for (const { leaseId } of candidates) {
      const answer = await this.#core.serial(leaseId, async () => {
        // The list was made before the wait. A lease that has since been taken up by a workstream
        // or left the readable states is passed over and not counted.
        const record = this.#core.owned(owner, leaseId);
        if (!record || !isUnreachable(record)) return leaseSuccess(false);
        const discarded = await this.#ports.discard(record);
        // An ok answer isn't enough: a discard can also end in cleanup-uncertain, and then the
        // copy may still be there.
        if (!discarded.ok || discarded.value.state !== 'closed') throw leaseError(CLEANUP_UNCERTAIN);
        return leaseSuccess(true);
      });
      // A lease that another host works with is in use.
      if (answer.ok && answer.value) retired += 1;
    }
    return retired;
  }
}

/**
 * The path alone doesn't decide; the origin keys must match too. A null place matches no lease.
 */
function isOn(record: LeaseRecord, place: ReturnType<typeof placeOf>): boolean {
  return (
    place !== null && isSameFsPath(place.originRoot, record.originRoot) && originKeyOf(place) === originKeyOf(record)
  );
}
