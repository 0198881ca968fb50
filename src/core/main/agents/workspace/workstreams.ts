/** Leases that a workstream keeps, so that they outlive the tasks which work in them one after another. */
import type { LeaseAnswer, LeaseView } from '#contracts/shared/ai-tasks/leases.ts';
import { isAgentSourceId } from '#contracts/shared/ai-tasks/values.ts';
import { INVALID_LEASE, leaseError, leaseFailure, leaseSuccess, wrongState } from './answers.ts';
import type { LeaseIdentity, LeaseOrigin, LeaseOwner, LeaseRecord } from './contract.ts';
import type { LeaseCore } from './core.ts';
import type { LeaseEndings } from './endings.ts';
import type { LeaseInteractiveRuns } from './interactive-runs.ts';
import { isLiveAgentWorkspaceState, isMutableBeforeScan, UNSCANNED } from './states.ts';

/**
 * Also the answer when another workstream holds the lease; outside `retain` the two cases aren't
 * told apart.
 */
const NOT_RETAINED = leaseFailure('workspace_workstream_retained', 'the workstream does not retain this lease');

/**
 * The tie is nothing but the record's `workstreamId`: `retain` sets it, `release` clears it, and
 * the other changes demand that it matches. Methods that are given a lease id check and write
 * within one `ownedSerial` call. Those that start from a workstream or an attempt search the
 * owner's records first.
 */
export class LeaseWorkstreams {
  readonly #core: LeaseCore;
  readonly #endings: LeaseEndings;
  readonly #runs: Pick<LeaseInteractiveRuns, 'join'>;

  constructor(core: LeaseCore, endings: LeaseEndings, runs: Pick<LeaseInteractiveRuns, 'join'>) {
    this.#core = core;
    this.#endings = endings;
    this.#runs = runs;
  }

  async retain(owner: LeaseOwner, leaseId: string, workstreamId: string): Promise<LeaseAnswer<LeaseView>> {
    return await this.#core.ownedSerial(owner, leaseId, async (record) => {
      if (!isAgentSourceId(workstreamId)) return leaseFailure('workspace_request_invalid', 'the workstream id');
      // Asking again with the same id succeeds without a write, even if the lease is no longer
      // live. The checks below apply to a new tie only.
      if (record.workstreamId === workstreamId) return await this.#answer(record);
      if (record.workstreamId) {
        return leaseFailure('workspace_workstream_retained', 'another workstream retains this lease');
      }
      if (record.mode !== 'isolated' || record.backend !== 'host') {
        return leaseFailure('workspace_mode_not_enforceable', 'a workstream retains an isolated lease');
      }
      if (!isLiveAgentWorkspaceState(record.state)) return wrongState(record.state);
      return await this.#answer(await this.#core.write(record, { workstreamId }));
    });
  }

  async release(owner: LeaseOwner, leaseId: string, workstreamId: string): Promise<LeaseAnswer<LeaseView>> {
    return await this.#core.ownedSerial(owner, leaseId, async (record) => {
      // A lease that nobody retains counts as released, so a repeated call succeeds. After a
      // release, `discard` and `continue` answer that the lease isn't retained.
      if (!record.workstreamId) return await this.#answer(record);
      if (record.workstreamId !== workstreamId) return NOT_RETAINED;
      return await this.#answer(await this.#core.write(record, { workstreamId: null }));
    });
  }

  async discard(owner: LeaseOwner, leaseId: string, workstreamId: string): Promise<LeaseAnswer<LeaseView>> {
    return await this.#core.ownedSerial(owner, leaseId, async (record) => {
      if (record.workstreamId !== workstreamId) return NOT_RETAINED;
      // A discard whose answer was lost is asked for again.
      return record.state === 'closed' ? await this.#answer(record) : await this.#endings.giveUp(record);
    });
  }

  /**
   * Makes the lease ready for more work. One that still takes changes is answered as it is; one
   * that awaits review gets the `UNSCANNED` fields written over its record. All other states are
   * refused.
   */
  async continue(owner: LeaseOwner, leaseId: string, workstreamId: string): Promise<LeaseAnswer<LeaseView>> {
    return await this.#core.ownedSerial(owner, leaseId, async (record) => {
      if (record.workstreamId !== workstreamId) return NOT_RETAINED;
      if (record.backend === 'host' && isMutableBeforeScan(record.state)) return await this.#answer(record);
      if (record.backend !== 'host' || record.state !== 'awaiting-review') return wrongState(record.state);
      return await this.#answer(await this.#core.write(record, UNSCANNED));
    });
  }

  /**
   * Hands the lease to the next task's attempt by replacing both ids in the record. The caller
   * also says which workstream it believes holds the lease; null stands for none, and then a
   * retained lease is refused.
   */
  async bindAttempt(
    owner: LeaseOwner,
    leaseId: string,
    workstreamId: string | null,
    { taskId, attemptId }: LeaseIdentity,
  ): Promise<LeaseAnswer<LeaseView>> {
    return await this.#core.ownedSerial(owner, leaseId, async (record) => {
      if ((record.workstreamId ?? null) !== workstreamId) return NOT_RETAINED;
      if (!isAgentSourceId(taskId) || !isAgentSourceId(attemptId)) {
        return leaseFailure('workspace_request_invalid', 'the attempt');
      }
      if (!isLiveAgentWorkspaceState(record.state)) return wrongState(record.state);
      // The same attempt asked for again: answered without a write, so the record doesn't change.
      if (record.taskId === taskId && record.attemptId === attemptId) return await this.#answer(record);
      return await this.#answer(await this.#core.write(record, { taskId, attemptId }));
    });
  }

  /**
   * For a caller that knows its attempt but not the lease. The state is part of the search, so an
   * ended lease with the same ids doesn't hide a live one.
   */
  async reattachAttempt(owner: LeaseOwner, identity: LeaseIdentity): Promise<LeaseAnswer<LeaseView>> {
    const records = await this.#core.allOwned(owner);
    const found = records.find(
      ({ taskId, attemptId, state }) =>
        taskId === identity.taskId && attemptId === identity.attemptId && isLiveAgentWorkspaceState(state),
    );
    return found ? await this.#answer(found) : leaseFailure(INVALID_LEASE, 'no live lease for this attempt');
  }

  /**
   * Adds the origin root and the workspace id, which the view doesn't carry. Unlike the methods
   * that answer with a failure, this one throws if no single live lease is found.
   */
  async reattach(owner: LeaseOwner, workstreamId: string): Promise<{ readonly lease: LeaseView } & LeaseOrigin> {
    const record = await this.#retained(owner, workstreamId);
    const { originRoot, workspaceId } = record;
    return Object.freeze({ lease: await this.#core.view(record), originRoot, workspaceId });
  }

  /** A crash, or an apply that was finished by itself, may have left the workstream without a word of it. */
  async end({ pluginId }: LeaseOwner, workstreamId: string): Promise<'applied' | 'gone' | null> {
    await this.#core.load();
    await this.#core.records.refresh();
    // Compared by plugin id alone, not by the whole owner.
    const own = this.#core.records
      .all()
      .filter((record) => record.workstreamId === workstreamId && record.owner.pluginId === pluginId);
    // Null means that no end can be vouched for. As long as records are unread, one of them might
    // be the live lease, so its absence here proves nothing.
    if (own.some(({ state }) => isLiveAgentWorkspaceState(state)) || this.#core.records.isUnread()) return null;
    // `gone` covers leases that ended without being applied, and also a workstream of which no
    // record is left.
    return own.some(({ apply }) => apply?.outcome === 'applied') ? 'applied' : 'gone';
  }

  /**
   * Waits for the lease's runs inside its serial queue. A failed answer is turned into a thrown
   * error, since the caller gets no value to look at.
   */
  async joinRuns(owner: LeaseOwner, workstreamId: string): Promise<void> {
    const { leaseId } = await this.#retained(owner, workstreamId);
    const answer = await this.#core.serial(leaseId, async () => {
      await this.#runs.join(leaseId);
      return leaseSuccess(null);
    });
    if (!answer.ok) throw leaseError(answer.code);
  }

  /**
   * Exactly one live lease must belong to the workstream. With none there is nothing to return,
   * and with two any choice would be a guess, so both throw.
   */
  async #retained(owner: LeaseOwner, workstreamId: string): Promise<LeaseRecord> {
    const records = await this.#core.allOwned(owner);
    const live = records.filter(
      (record) => record.workstreamId === workstreamId && isLiveAgentWorkspaceState(record.state),
    );
    if (live.length !== 1) throw leaseError('workspace_workstream_invalid');
    return live[0]!;
  }

  async #answer(record: LeaseRecord): Promise<LeaseAnswer<LeaseView>> {
    return leaseSuccess(await this.#core.view(record));
  }
}
