/** Copies of the project in which several tasks work one after another, and which are delivered or discarded once. */
import { randomUUID } from 'node:crypto';
import type { AgentChangePolicy } from '#contracts/shared/ai-tasks/changes/policy.ts';
import { TASK_LEDGER_LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';
import type { AgentWorkstream } from '#contracts/shared/ai-tasks/ledger/workstreams.ts';
import type { LeaseAnswer, LeaseOpenRequest, LeaseView } from '#contracts/shared/ai-tasks/leases.ts';
import type { VisibleReviewPrompt } from '../../containment/review/change-review.ts';
import type { CapacityRefusal } from '../../containment/capacity/footprint.ts';
import type { CommitAttributionRow, CommitReview, WorkstreamIdentity } from '../../ledger/bridge/contract.ts';
import type { AgentWorkspaceLeases, LeaseIdentity, LeaseOrigin, LeaseOwner } from '../../workspace/contract.ts';

/** Where a turn or a workstream works. */
export interface LeaseBinding {
  readonly owner: LeaseOwner;
  readonly leaseId: string;
  /** For a lease on the project itself. */
  readonly directPolicy?: AgentChangePolicy;
}

/**
 * What the class needs from its host. Optional ports are called with `?.`, so a host that leaves
 * one out skips that step, or gets the fallback written at the call.
 */
export interface WorkstreamPorts {
  readonly ledger: {
    read(identity: WorkstreamIdentity): AgentWorkstream | null;
    list(ownerId: string, projectKey: string): readonly AgentWorkstream[];
    /**
     * `expected` is null for a row that must not exist yet, otherwise the revision the row must
     * still have. The class turns a false answer into `workstream_stale`.
     */
    compareAndSwap(identity: WorkstreamIdentity, expected: number | null, next: AgentWorkstream): Promise<boolean>;
    /** Which reviewed turns a commit is going to contain. */
    captureCommit?(identity: WorkstreamIdentity, review: CommitReview): Promise<readonly CommitAttributionRow[]>;
    /**
     * Called once the commit exists. A rejection goes to `report` and does not undo the delivery.
     */
    recordCommit?(identity: WorkstreamIdentity, sha: string, rows: readonly CommitAttributionRow[]): Promise<void>;
  };
  readonly leases: AgentWorkspaceLeases;
  /** Throws once the caller may not act for the workstream's owner and project any more. */
  readonly current: (identity: WorkstreamIdentity) => void;
  /** Answers an ISO time. */
  readonly now?: () => string;
  /** What became of its copy; null while there is one. */
  readonly endOf?: (stream: AgentWorkstream) => ReturnType<AgentWorkspaceLeases['workstreamEnd']>;
  /** Whether all tasks of a workstream have come to rest. */
  readonly isIdle?: (stream: AgentWorkstream) => boolean;
  /** For a host that keeps a hold of its own on the copy, beside the lease's. */
  readonly retain?: (binding: LeaseBinding, workstreamId: string) => void;
  readonly release?: (binding: LeaseBinding, workstreamId: string) => void;
  readonly publishLeaseRef: (owner: LeaseOwner, lease: LeaseView) => AgentWorkstream['leaseRef'];
  /** Ends whoever writes into the copy. */
  readonly joinSessions: (stream: AgentWorkstream) => Promise<void>;
  /**
   * A rejection is not final: the class then asks `endOf` whether the copy has ended, and tells
   * the ledger if so.
   */
  readonly resolveLease: (stream: AgentWorkstream) => Promise<LeaseBinding>;
  /** Keeps what an agent in a terminal has changed there. */
  readonly observeNative?: (stream: AgentWorkstream, binding: LeaseBinding) => Promise<void>;
  /** For a failure after which the delivery goes on. */
  readonly report?: (error: unknown) => void;
}

/** What the person has seen of the copy. */
export interface ReviewedWorkstream {
  /**
   * Both this and the digest have to match the lease's status at delivery, or it is refused with
   * `workstream_review_stale`.
   */
  readonly leaseRevision: number;
  readonly digest: string;
  /** The same delivery again answers what the first one did. */
  readonly key: string;
}

/**
 * A working copy gets the changes applied to it. A branch gets them as one commit on a new branch,
 * after which the copy is discarded.
 */
export type DeliveryTarget =
  | { readonly kind: 'working-copy'; readonly confirmVisibleReview?: VisibleReviewPrompt | null }
  | { readonly kind: 'branch'; readonly proposalDigest: string; readonly branch: string; readonly message: string };

export interface WorkstreamChanges {
  readonly files: number;
  readonly added: number;
  readonly deleted: number;
}

/**
 * The token has to come back to `confirmDiscard` together with this revision, which is the
 * workstream's and not the lease's.
 */
export interface DiscardSummary extends WorkstreamChanges {
  readonly token: string;
  readonly revision: number;
}

/**
 * What a discard token stands for: one workstream at one revision, with its lease at one revision.
 */
interface DiscardReview {
  readonly identity: WorkstreamIdentity;
  readonly streamRevision: number;
  readonly leaseRevision: number;
}

/** Its message is its code. */
export class WorkstreamError extends Error {
  readonly code: string;
  /** Those whose end would make room for another one. */
  readonly active: readonly AgentWorkstream[];

  constructor(code: string, active: readonly AgentWorkstream[] = []) {
    super(code);
    this.code = code;
    this.active = active;
  }
}

/**
 * The refusals after which `create` tries to free an idle copy. Typed as plain strings so that
 * `includes` takes any code, while `satisfies` keeps each entry a real capacity code.
 */
const NO_ROOM: readonly string[] = [
  'workspace_generation_limit_exceeded',
  'workspace_free_space_reserve',
  'workspace_inode_reserve',
] satisfies CapacityRefusal['code'][];

/**
 * Picks the three fields in a fixed order. A whole `AgentWorkstream` can therefore be passed
 * wherever an identity is wanted, and it still gives the same key.
 */
export function streamIdentity({ id, ownerId, projectKey }: WorkstreamIdentity): WorkstreamIdentity {
  return { id, ownerId, projectKey };
}

/**
 * A changed line counts on both sides: one entry with 3 added, 2 changed and 1 removed gives
 * `added` 5 and `deleted` 3. A missing review gives zeros, just like an empty one, so callers who
 * must tell them apart look at the review itself.
 */
export function workstreamChanges({ review }: Pick<LeaseView, 'review'>): WorkstreamChanges {
  const entries = review?.entries ?? [];
  return {
    files: entries.length,
    added: entries.reduce((sum, { added, changed }) => sum + added + changed, 0),
    deleted: entries.reduce((sum, { removed, changed }) => sum + removed + changed, 0),
  };
}

const keyOf = (identity: WorkstreamIdentity): string => JSON.stringify(streamIdentity(identity));
const stale = (): Error => new WorkstreamError('workstream_stale');

/**
 * Turns a refused lease answer into a thrown `WorkstreamError` with the same code, so the steps
 * after it run only on success.
 */
function valueOf<Value>(answer: LeaseAnswer<Value>): Value {
  if (!answer.ok) throw new WorkstreamError(answer.code);
  return answer.value;
}

/**
 * Keeps two records in step: the ledger row of a workstream and the lease that holds its copy.
 * Methods that change either one run one at a time per workstream, take the row at the exact
 * revision the caller knows, and write it back with a compare-and-swap. A row starts as `active`
 * and ends as `delivered` or `discarded`. After waiting on a port the code usually calls `current`
 * again, because the caller's right to act may have gone in the meantime.
 */
export class SessionWorkstreams {
  readonly #ports: WorkstreamPorts;
  /**
   * The last piece of work queued for each workstream, by `keyOf`. An entry goes once its work has
   * settled with nothing queued behind it.
   */
  readonly #queues = new Map<string, Promise<unknown>>();
  /**
   * Open discard reviews by token. They live in memory only, so after a restart a discard has to
   * be reviewed again.
   */
  readonly #discards = new Map<string, DiscardReview>();

  constructor(ports: WorkstreamPorts) {
    this.#ports = ports;
  }

  /**
   * Opens an isolated copy, ties it to the workstream and only then writes the ledger row. A
   * failure after the opening undoes the steps already taken, so that no copy is left without a
   * row.
   */
  create(
    identity: WorkstreamIdentity,
    owner: LeaseOwner,
    origin: LeaseOrigin,
    request: LeaseOpenRequest,
    trackerRef: AgentWorkstream['trackerRef'] = null,
    ledgerTaskId: string = request.taskId,
  ): Promise<AgentWorkstream> {
    return this.#serial(identity, async () => {
      const { leases, ledger, current } = this.#ports;
      current(identity);
      if (request.mode !== 'isolated' || identity.ownerId !== owner.pluginId) {
        throw new WorkstreamError('workstream_isolation_required');
      }
      // Comes before the opening, so a workstream that exists already costs no copy.
      this.#assertNew(identity);
      let opened = await leases.open(owner, origin, request);
      // Each round throws away one idle copy and tries again. It stops when the opening succeeds,
      // is refused for another reason, or nothing more can go. This identity has no row yet, so
      // `#makeRoom` waits in the queues of other workstreams and not in the one running here.
      while (!opened.ok && NO_ROOM.includes(opened.code) && (await this.#makeRoom(identity))) {
        opened = await leases.open(owner, origin, request);
      }
      // The error carries the active workstreams of the same owner and project, so that the person
      // can be offered one to end.
      if (!opened.ok) {
        current(identity);
        const others = ledger.list(identity.ownerId, identity.projectKey);
        throw new WorkstreamError(
          opened.code,
          others.filter(({ state }) => state === 'active'),
        );
      }
      const binding = { owner, leaseId: opened.value.leaseId };
      // How far the setup got. The undo below needs it, because a retained lease is discarded by
      // another call than a plain one, and the host's hold may be released only if it was taken.
      let isRetained = false;
      let isHeld = false;
      try {
        current(identity);
        const lease = valueOf(await leases.retainWorkstream(owner, binding.leaseId, identity.id));
        isRetained = true;
        this.#ports.retain?.(binding, identity.id);
        isHeld = true;
        current(identity);
        return await this.#insert(identity, owner, lease, ledgerTaskId, trackerRef);
      } catch (error) {
        // The discard goes first and the holds are released after it. If the discard is refused,
        // its code is thrown instead and both holds stay.
        valueOf(
          isRetained
            ? await leases.discardWorkstream(owner, binding.leaseId, identity.id)
            : await leases.discard(owner, binding.leaseId),
        );
        if (isRetained) await leases.releaseWorkstream(owner, binding.leaseId, identity.id);
        if (isHeld) this.#ports.release?.(binding, identity.id);
        throw error;
      }
    });
  }

  /** Goes on in the copy that a task has already. */
  adopt(
    identity: WorkstreamIdentity,
    binding: LeaseBinding,
    taskId: string,
    trackerRef: AgentWorkstream['trackerRef'] = null,
  ): Promise<AgentWorkstream> {
    // Unlike `create` this opens nothing: the lease exists, and is only retained for the
    // workstream and entered in the ledger.
    return this.#serial(identity, async () => {
      const { leases, current } = this.#ports;
      const { owner, leaseId } = binding;
      current(identity);
      this.#assertNew(identity);
      const status = valueOf(await leases.status(owner, leaseId));
      current(identity);
      // Only an isolated copy on the host backend, held by the plugin that owns the workstream,
      // can be adopted.
      if (identity.ownerId !== owner.pluginId || status.mode !== 'isolated' || status.backend !== 'host') {
        throw new WorkstreamError('workstream_isolation_required');
      }
      const lease = valueOf(await leases.retainWorkstream(owner, leaseId, identity.id));
      this.#ports.retain?.(binding, identity.id);
      try {
        current(identity);
        return await this.#insert(identity, owner, lease, taskId, trackerRef);
      } catch (error) {
        // Only lets go of the copy. It was the task's before the adoption, so a failed adoption
        // must not discard it.
        await leases.releaseWorkstream(owner, leaseId, identity.id);
        this.#ports.release?.(binding, identity.id);
        throw error;
      }
    });
  }

  /**
   * Adds a task to the row and raises its revision. For a task already listed the row comes back
   * unchanged, with the same revision.
   */
  attachTask(identity: WorkstreamIdentity, revision: number, taskId: string): Promise<AgentWorkstream> {
    return this.#serial(identity, () => this.#attach(this.#exact(identity, revision), taskId));
  }

  /** Makes an attempt the only one that writes into the copy. */
  bindAttempt(
    identity: WorkstreamIdentity,
    revision: number,
    taskId: string,
    leaseIdentity: LeaseIdentity,
  ): Promise<AgentWorkstream> {
    return this.#serial(identity, async () => {
      const { leases, current } = this.#ports;
      const stream = this.#exact(identity, revision);
      // Checked before the sessions are ended and the lease is bound, so a task that does not fit
      // disturbs nobody. `#attach` checks again when it writes.
      this.#assertRoom(stream, taskId);
      const binding = await this.#quietLeaseOf(identity, stream);
      // The order matters: the earlier writers have ended, a half-made delivery is rolled back and
      // terminal changes are kept before the new attempt is bound to the copy.
      await this.#takenBack(binding);
      await this.#observeNative(stream, binding);
      valueOf(await leases.bindWorkstreamAttempt(binding.owner, binding.leaseId, stream.id, leaseIdentity));
      current(identity);
      return await this.#attach(stream, taskId);
    });
  }

  /** The directory in which the sessions of the workstream run. */
  async workspace(identity: WorkstreamIdentity, revision: number): Promise<string> {
    const { leases, current } = this.#ports;
    const stream = this.#exact(identity, revision);
    const { owner, leaseId } = await this.#leaseOf(stream);
    // The lease has to agree to go on with the workstream before its directory is asked for. A
    // refusal of either call is thrown, so no path is handed out then.
    valueOf(await leases.continueWorkstream(owner, leaseId, stream.id));
    current(identity);
    const { directory } = valueOf(await leases.runtimeDirectory(owner, leaseId));
    current(identity);
    return directory;
  }

  /**
   * What the copy holds now. Nobody writes into it any more when that is told. Of a delivery that was cut off it is what
   * that has to deliver.
   */
  observe(identity: WorkstreamIdentity, revision: number): Promise<LeaseView> {
    return this.#serial(identity, async () => {
      const { leases, current } = this.#ports;
      const stream = this.#exact(identity, revision);
      const binding = await this.#quietLeaseOf(identity, stream);
      const found = valueOf(await leases.status(binding.owner, binding.leaseId));
      // An open recovery is reported as the lease has it, without a new scan. Otherwise the copy
      // is scanned, so the view shows what the sessions left behind.
      const view = found.recovery ? found : valueOf(await leases.scan(binding.owner, binding.leaseId));
      current(identity);
      await this.#observeNative(stream, binding);
      return view;
    });
  }

  /** Also goes on with a delivery that was cut off. What somebody else has changed since stays as it is. */
  deliver(
    identity: WorkstreamIdentity,
    revision: number,
    reviewed: ReviewedWorkstream,
    target: DeliveryTarget,
  ): Promise<AgentWorkstream> {
    return this.#serial(identity, async () => {
      const { leases, current } = this.#ports;
      const stream = this.#exact(identity, revision);
      let binding: LeaseBinding;
      try {
        // Looking for the lease may show that the copy was applied already. `#hasEnded` then marks
        // the row delivered and a stale error is thrown. Reading the row again turns that into the
        // answer the caller wanted.
        binding = await this.#quietLeaseOf(identity, stream);
      } catch (error) {
        const ended = this.#ports.ledger.read(identity);
        if (ended?.state === 'delivered') return ended;
        throw error;
      }
      const { owner, leaseId } = binding;
      const lease = valueOf(await leases.status(owner, leaseId));
      current(identity);
      // Holds for an interrupted delivery as well. If the person reviewed lease revision 7 and the
      // lease is now at 8, nothing is delivered, even with an equal digest.
      if (lease.revision !== reviewed.leaseRevision || lease.review?.changeSetDigest !== reviewed.digest) {
        throw new WorkstreamError('workstream_review_stale');
      }
      let deliveryCommit: AgentWorkstream['deliveryCommit'];
      if (target.kind === 'branch') {
        // A delivery to the working copy may have been cut off before the person chose a branch.
        // It is rolled back first, so the changes do not end up both in the project and on the
        // branch.
        deliveryCommit = await this.#commit(stream, binding, await this.#takenBack(binding), target);
      } else if (lease.recovery) {
        // When the lease offers `finish-cleanup`, that is all that is left to do. Any other
        // recovery is carried on with `continue-apply`.
        const isDone = lease.recovery.includes('finish-cleanup');
        valueOf(await leases.resolveRecovery(owner, leaseId, isDone ? 'finish-cleanup' : 'continue-apply'));
      } else {
        // The reviewer's key goes along as the idempotency key, so a repeated request can be
        // recognised as the same delivery.
        const request = { revision: lease.revision, reviewedDigest: reviewed.digest, idempotencyKey: reviewed.key };
        const { confirmVisibleReview = null } = target;
        valueOf(await leases.apply(owner, leaseId, request, { confirmVisibleReview, workstreamId: stream.id }));
      }
      current(identity);
      // The row is written before the copy is let go. If the release is refused, the row already
      // says `delivered`, and `recover` will not take the workstream for an active one.
      const delivered = await this.#replace(stream, { state: 'delivered', ...(deliveryCommit && { deliveryCommit }) });
      this.#ports.release?.(binding, stream.id);
      // A commit leaves the copy standing, so it is discarded here. After an apply only the
      // workstream's hold is released.
      if (deliveryCommit) valueOf(await leases.discardWorkstream(owner, leaseId, stream.id));
      valueOf(await leases.releaseWorkstream(owner, leaseId, stream.id));
      return delivered;
    });
  }

  /**
   * First half of a discard: shows what would be lost and hands out the token for the second half.
   * It does not queue itself, because `observe` does, and queueing inside the same workstream's
   * queue would wait for itself for ever.
   */
  async reviewDiscard(identity: WorkstreamIdentity, revision: number): Promise<DiscardSummary> {
    const stream = this.#exact(identity, revision);
    const lease = await this.observe(identity, revision);
    this.#ports.current(identity);
    const key = keyOf(identity);
    // Only the newest review of a workstream counts, so earlier tokens stop working. Deleting from
    // a Map while iterating over it is allowed.
    for (const [token, review] of this.#discards) if (keyOf(review.identity) === key) this.#discards.delete(token);
    const token = `discard-${randomUUID()}`;
    const review = {
      identity: streamIdentity(identity),
      streamRevision: stream.revision,
      leaseRevision: lease.revision,
    };
    this.#discards.set(token, review);
    return { token, revision: stream.revision, ...workstreamChanges(lease) };
  }

  /** Throws the copy away as it was reviewed. */
  confirmDiscard(identity: WorkstreamIdentity, revision: number, token: string): Promise<AgentWorkstream> {
    return this.#serial(identity, async () => {
      const { leases, current } = this.#ports;
      const review = this.#discards.get(token);
      // The token has to belong to this workstream and to the revision the caller names. An
      // unknown or replaced token ends here too.
      if (!review || keyOf(review.identity) !== keyOf(identity) || review.streamRevision !== revision) {
        throw new WorkstreamError('workstream_discard_review_required');
      }
      const stream = this.#exact(identity, revision);
      const binding = await this.#leaseOf(stream);
      const { owner, leaseId } = binding;
      const lease = valueOf(await leases.status(owner, leaseId));
      current(identity);
      // The lease has moved on since the review, so the person has not seen what would be thrown
      // away.
      if (lease.revision !== review.leaseRevision) throw new WorkstreamError('workstream_review_stale');
      // Has to come before the discard: parts of an interrupted delivery in the project are rolled
      // back while the lease can still do it.
      await this.#takenBack(binding);
      current(identity);
      // The copy goes before the row changes. If the lease refuses, the row stays active and the
      // token remains for another try.
      valueOf(await leases.discardWorkstream(owner, leaseId, stream.id));
      current(identity);
      const discarded = await this.#replace(stream, { state: 'discarded' });
      this.#ports.release?.(binding, stream.id);
      valueOf(await leases.releaseWorkstream(owner, leaseId, stream.id));
      this.#discards.delete(token);
      return discarded;
    });
  }

  /** After a start, before any leases are cleaned up. One that fails holds up no other. */
  async recover(ownerId: string, projectKey: string): Promise<void> {
    // Renews the holds on the copies of active workstreams, the lease's and the host's own.
    const { ledger, leases, resolveLease, retain } = this.#ports;
    const failures: unknown[] = [];
    for (const stream of ledger.list(ownerId, projectKey)) {
      if (stream.state !== 'active') continue;
      try {
        const binding = await resolveLease(stream);
        valueOf(await leases.retainWorkstream(binding.owner, binding.leaseId, stream.id));
        retain?.(binding, stream.id);
      } catch (error) {
        // A lease that cannot be found or retained is no failure if the copy has ended. The row
        // gets its final state instead.
        if (!(await this.#hasEnded(stream))) failures.push(error);
      }
    }
    // Thrown after the loop, so the workstreams that could be retained keep their holds.
    if (failures.length > 0) throw new AggregateError(failures, 'workstream_recovery_failed');
  }

  /** Throws away the oldest copy in which nobody works and nothing was changed. False without one. */
  async #makeRoom({ ownerId, projectKey }: WorkstreamIdentity): Promise<boolean> {
    const { ledger, leases, isIdle } = this.#ports;
    // Without an `isIdle` port none counts as idle, and no copy is thrown away. ISO times in one
    // format sort as text in order of time, so the one untouched longest comes first.
    const idle = ledger
      .list(ownerId, projectKey)
      .filter((stream) => stream.state === 'active' && isIdle?.(stream))
      .toSorted((left, right) => (left.updatedAt < right.updatedAt ? -1 : 1));
    for (const stream of idle) {
      try {
        // The person may have a terminal there.
        if (leases.hasRuns((await this.#leaseOf(stream)).leaseId)) continue;
        // Ends the sessions and scans, so the decision rests on what the copy holds now and not on
        // an older review.
        const { review } = await this.observe(stream, stream.revision);
        // Without a review the scan has refused what the copy holds.
        if (review?.entries.length !== 0) continue;
        // Takes the same two steps as a person does. A lease that changes between them is refused
        // by the revision check instead of being lost.
        const { token } = await this.reviewDiscard(stream, stream.revision);
        await this.confirmDiscard(stream, stream.revision, token);
        return true;
      } catch {
        // Whoever wants the room hears that there is none, unless another copy can go.
      }
    }
    return false;
  }

  /**
   * Chains the work behind whatever is queued for the same workstream; other workstreams do not
   * wait. `then(work, work)` starts it whether the earlier work succeeded or failed. Work must not
   * wait for another queued call on its own identity, as that could never start.
   */
  #serial<Result>(identity: WorkstreamIdentity, work: () => Promise<Result>): Promise<Result> {
    const key = keyOf(identity);
    const run = (this.#queues.get(key) ?? Promise.resolve()).then(work, work);
    this.#queues.set(key, run);
    // Removes the entry only while this run is still the last one. Otherwise later work would lose
    // its place in the chain and the next call would run beside it.
    const settle = (): void => {
      if (this.#queues.get(key) === run) this.#queues.delete(key);
    };
    // Both outcomes are handled on this side branch, so it raises no unhandled rejection. The
    // caller gets `run` itself and sees the failure there.
    run.then(settle, settle);
    return run;
  }

  /**
   * The one way to a row that may be changed. With the row at revision 4, a caller who still knows
   * 3 gets `workstream_stale`; so does one who asks for a missing, delivered or discarded row.
   */
  #exact(identity: WorkstreamIdentity, revision: number): AgentWorkstream {
    const { ledger, current } = this.#ports;
    current(identity);
    const stream = ledger.read(identity);
    const isAsked = stream?.revision === revision && stream.state === 'active' && keyOf(stream) === keyOf(identity);
    if (!isAsked) throw stale();
    return stream;
  }

  /**
   * A row in any state counts, so the identity of an ended workstream cannot be used again.
   */
  #assertNew(identity: WorkstreamIdentity): void {
    if (this.#ports.ledger.read(identity)) throw new WorkstreamError('workstream_exists');
  }

  /**
   * A task that is listed already passes even when the list is full, since it adds nothing.
   */
  #assertRoom({ taskIds }: AgentWorkstream, taskId: string): void {
    if (!taskIds.includes(taskId) && taskIds.length >= TASK_LEDGER_LIMITS.tasks) {
      throw new WorkstreamError('workstream_task_limit');
    }
  }

  /** Ends whoever writes into the copy first. */
  async #quietLeaseOf(identity: WorkstreamIdentity, stream: AgentWorkstream): Promise<LeaseBinding> {
    await this.#ports.joinSessions(stream);
    this.#ports.current(identity);
    return await this.#leaseOf(stream);
  }

  /** Nothing of a delivery that was cut off stays in the project. */
  async #takenBack({ owner, leaseId }: LeaseBinding): Promise<LeaseView> {
    // Without an offered rollback the lease's status comes back as it is. Otherwise the answer is
    // the lease after the rollback, which callers should use in place of an earlier view.
    const { leases } = this.#ports;
    const lease = valueOf(await leases.status(owner, leaseId));
    if (!lease.recovery?.includes('rollback-apply')) return lease;
    return valueOf(await leases.resolveRecovery(owner, leaseId, 'rollback-apply'));
  }

  /** The ledger may not know of the end of a copy: it is told now. */
  async #hasEnded(stream: AgentWorkstream): Promise<boolean> {
    // Without the port, or while there is a copy, the answer is false and the row is untouched. An
    // end of `applied` becomes `delivered`, any other `discarded`.
    const end = await this.#ports.endOf?.(stream);
    if (!end) return false;
    this.#ports.current(stream);
    await this.#replace(stream, { state: end === 'applied' ? 'delivered' : 'discarded' });
    return true;
  }

  async #leaseOf(stream: AgentWorkstream): Promise<LeaseBinding> {
    try {
      const binding = await this.#ports.resolveLease(stream);
      this.#ports.current(stream);
      return binding;
    } catch (error) {
      // The right to act is checked before `#hasEnded`, which may write to the ledger. If the copy
      // has ended, the caller's revision is out of date and the error is a stale one; otherwise
      // the original error goes on.
      this.#ports.current(stream);
      throw (await this.#hasEnded(stream)) ? stale() : error;
    }
  }

  async #observeNative(stream: AgentWorkstream, binding: LeaseBinding): Promise<void> {
    await this.#ports.observeNative?.(stream, binding);
    this.#ports.current(stream);
  }

  /**
   * Does not queue by itself; both callers run it inside `#serial`.
   */
  async #attach(stream: AgentWorkstream, taskId: string): Promise<AgentWorkstream> {
    if (stream.taskIds.includes(taskId)) return stream;
    this.#assertRoom(stream, taskId);
    return await this.#replace(stream, { taskIds: [...stream.taskIds, taskId] });
  }

  async #insert(
    identity: WorkstreamIdentity,
    owner: LeaseOwner,
    lease: LeaseView,
    taskId: string,
    trackerRef: AgentWorkstream['trackerRef'],
  ): Promise<AgentWorkstream> {
    const time = this.#now();
    const stream: AgentWorkstream = {
      schemaVersion: 1,
      ...streamIdentity(identity),
      revision: 1,
      leaseRef: this.#ports.publishLeaseRef(owner, lease),
      state: 'active',
      taskIds: [taskId],
      trackerRef,
      createdAt: time,
      updatedAt: time,
    };
    // Expecting null makes the ledger refuse if a row has appeared since `#assertNew`. The callers
    // then undo their holds.
    if (!(await this.#ports.ledger.compareAndSwap(identity, null, stream))) throw stale();
    return stream;
  }

  /**
   * Writes the change on top of the row as it was read. A row read at revision 4 is written as 5,
   * and only if the ledger still has 4. `revision` and `updatedAt` come last, so a change cannot
   * set them.
   */
  async #replace(stream: AgentWorkstream, change: Partial<AgentWorkstream>): Promise<AgentWorkstream> {
    const next = { ...stream, ...change, revision: stream.revision + 1, updatedAt: this.#now() };
    if (!(await this.#ports.ledger.compareAndSwap(stream, stream.revision, next))) throw stale();
    return next;
  }

  async #commit(
    stream: AgentWorkstream,
    { owner, leaseId }: LeaseBinding,
    { review }: LeaseView,
    { proposalDigest, branch, message }: Extract<DeliveryTarget, { kind: 'branch' }>,
  ): Promise<NonNullable<AgentWorkstream['deliveryCommit']>> {
    const { ledger, leases, current, report } = this.#ports;
    const { entries, truncated, changeSetDigest } = review!;
    // An entry without a size is recorded with 0.
    const files = entries.map(({ path, afterDigest, size }) => ({ path, afterDigest, size: size ?? 0 }));
    // Asked before the commit and stored after it, because the rows need the commit's hash.
    // Without the port there are none.
    const rows = (await ledger.captureCommit?.(stream, { entries: files, truncated })) ?? [];
    current(stream);
    const { commit } = valueOf(
      await leases.commit(owner, leaseId, {
        proposalDigest,
        artifactDigest: changeSetDigest,
        branch,
        refMode: 'create-branch',
        message,
        workstreamId: stream.id,
      }),
    );
    try {
      await ledger.recordCommit?.(stream, commit, rows);
    } catch (error) {
      // The commit is made, and stays right without its attribution.
      report?.(error);
    }
    return { sha: commit, changeSetDigest, paths: entries.map(({ path }) => path) };
  }

  #now(): string {
    return this.#ports.now?.() ?? new Date().toISOString();
  }
}
