/** Owns the runs of agents without a window, from the admission to the end, whatever crashes come between. */
import { hash, randomUUID } from 'node:crypto';
import { statSync } from 'node:fs';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { applyChangeSet } from '../apply/apply.ts';
import { type RecoveryAction, WorkspaceApplyError } from '../apply/contract.ts';
import { readApplyJournal } from '../apply/journal-file.ts';
import { classifyApplyJournal, continueApply, retireApplyJournal, rollbackApply } from '../apply/recovery.ts';
import { finishContainedApply, recoverContainedApply } from '../apply/settlement.ts';
import type { CapacityRefusal } from '../capacity/footprint.ts';
import { CONTAINED_INSTALLATION, originKey } from '../capacity/held.ts';
import type { AgentWorkspaceSharedCapacity, CapacityReservation } from '../capacity/shared-capacity.ts';
import { argumentsIssue } from '../launch/arguments.ts';
import { snapshotCaptureFor } from '../snapshot/capture.ts';
import type { CaptureOptions, WorkspaceSnapshot } from '../snapshot/contract.ts';
import { discardGeneration } from '../snapshot/generations.ts';
import { WorkspaceSnapshotError } from '../snapshot/snapshot-errors.ts';
import { admissionIssue, isAttemptId } from './admission.ts';
import {
  containedAgentView,
  containedFailure,
  containedSuccess,
  NO_SUCH_ATTEMPT,
  snapshotGone,
  wrongAttemptState,
} from './answers.ts';
import {
  CONTAINED_ATTEMPT_FORMAT,
  type ContainedAdmission,
  type ContainedAnswer,
  type ContainedApplyOptions,
  type ContainedAttemptRecord,
  type ContainedRoute,
  type ContainedRunOptions,
  TERMINAL,
} from './contract.ts';
import { ContainedRecovery } from './recovery.ts';
import { ContainedRuns, enclosureOf, launchRequestOf, type RunPorts } from './running.ts';
import { ContainedStore } from './store.ts';
import { type ContainedVerifier, runVerificationGeneration } from './verification.ts';

export interface ContainedRoutePorts extends RunPorts {
  readonly root: string;
  /** Without it nothing is counted. */
  readonly sharedCapacity?: AgentWorkspaceSharedCapacity | undefined;
  /** Answers an ISO time. */
  readonly now?: () => string;
}

/**
 * Each operation that changes an attempt takes its hold, reads the record afresh and judges by the
 * stored state, never by something remembered from an earlier call. The launch and its aftermath
 * are left to the runs, the cleaning up after a crash to the recovery; all of them share one
 * store.
 */
export class ContainedAgentRoute implements ContainedRoute {
  readonly #ports: ContainedRoutePorts;
  readonly #store: ContainedStore;
  readonly #runs: ContainedRuns;
  readonly #now: () => string;
  readonly recover: ContainedRoute['recover'];

  constructor(ports: ContainedRoutePorts) {
    this.#ports = ports;
    this.#now = ports.now ?? (() => new Date().toISOString());
    this.#store = new ContainedStore(ports.root);
    this.#runs = new ContainedRuns(this.#store, ports);
    const recovery = new ContainedRecovery(this.#store, this.#runs);
    // Recovery gets the same store and runs as the route, so an interrupted run is ended by the
    // same code as one that ends under the route.
    this.recover = () => recovery.recover();
  }

  async #serial(attemptId: string, work: () => Promise<ContainedAnswer>): Promise<ContainedAnswer> {
    // The hold gives null when another instance keeps the attempt for too long. The work itself
    // always yields an answer, so null can't mean anything else here.
    const answer = await this.#store.attempts.serial(attemptId, work);
    return answer ?? containedFailure('agent_attempt_elsewhere', 'another instance of Vorn works with this attempt');
  }

  /** The same on the record as it stands then. */
  async #withRecord(
    attemptId: string,
    work: (record: ContainedAttemptRecord) => Promise<ContainedAnswer>,
  ): Promise<ContainedAnswer> {
    // The id becomes part of file names, so a malformed one is turned away before a hold or a path
    // is made from it.
    if (!isAttemptId(attemptId)) return NO_SUCH_ATTEMPT;
    return await this.#serial(attemptId, async () => {
      const record = await this.#store.attempts.read(attemptId);
      return record ? await work(record) : NO_SUCH_ATTEMPT;
    });
  }

  /**
   * Reads without taking the hold, so a caller can look at an attempt while its agent runs. The
   * view may be out of date as soon as it arrives.
   */
  async inspect(attemptId: string): ReturnType<ContainedRoute['inspect']> {
    const record = await this.#store.attempts.read(attemptId);
    return record && containedAgentView(record);
  }

  async admit(request: ContainedAdmission): Promise<ContainedAnswer> {
    const issue = admissionIssue(request);
    if (issue) return containedFailure(issue.code, issue.detail);
    return await this.#serial(request.attemptId, async () => {
      const existing = await this.#store.attempts.read(request.attemptId);
      // An ended one holds nothing, and its lease may have lost the answer.
      if (existing && !TERMINAL.includes(existing.state)) return wrongAttemptState(existing);
      // Snapshot errors are expected refusals and keep their own code. Anything else is thrown on
      // to the caller.
      try {
        return await this.#capture(request);
      } catch (error) {
        if (error instanceof WorkspaceSnapshotError) return containedFailure(error.code, error.message);
        throw error;
      }
    });
  }

  async #capture(request: ContainedAdmission): Promise<ContainedAnswer> {
    const { attemptId, mode, originRoot } = request;
    const { sharedCapacity, root } = this.#ports;
    const capture = this.#captureOf(request);
    // The place is taken before the copying starts, so a refusal costs no disk work. Without
    // shared capacity there is no place, and the capture runs without limits from it.
    const place = await sharedCapacity?.reserveSnapshot(originKeyAt(originRoot), capture, root, {
      readOnly: mode !== 'isolated',
    });
    // A refusal carries a code and a reservation doesn't; that is how the two are told apart, here
    // and in the other operations.
    if (place && 'code' in place) return containedFailure(place.code, place.detail);
    let snapshot: WorkspaceSnapshot | undefined;
    // Turns true only once the record is written. Each return or throw before that leaves it
    // false, and the copy is then removed again below.
    let isAdmitted = false;
    try {
      snapshot = await snapshotCaptureFor({
        ...capture,
        ...(place && { limits: place.limits }),
        storeRoot: this.#store.generationsRoot,
        attemptId,
        now: this.#now,
        isReadOnly: mode !== 'isolated',
      });
      const record = admittedRecord(request, snapshot);
      // Nothing that looks like a credential is ever stored.
      const enclosure = enclosureOf(record, snapshot.layout);
      // Builds the request with the same functions and purpose as the later run, so the arguments
      // are judged as they would be launched. A denial comes before the record is written.
      const denial = argumentsIssue(launchRequestOf(record, enclosure, 'agent-run', this.#ports));
      if (denial) return containedFailure(denial.code, denial.detail);
      // Published before the record is written, so that a record on the disk doesn't name a copy
      // whose snapshot was never stored. A crash between the two leaves a copy without a record,
      // which the next start sweeps.
      await this.#store.publish(snapshot);
      const admitted = await this.#store.attempts.write(record);
      isAdmitted = true;
      return containedSuccess(admitted);
    } finally {
      place?.release();
      if (snapshot && !isAdmitted) {
        // The next start finds what can't be removed now.
        await discardGeneration(this.#store.generationsRoot, snapshot.receipt).catch(() => false);
      }
    }
  }

  /**
   * Serves an admission as well as a stored record. The default scope matters only for the former,
   * since a record has its scope filled in. An apply thus captures the project by the same rules
   * as the admission did.
   */
  #captureOf({ originRoot, baseCommit, readScope = ['**'], changePolicy }: ContainedAdmission): CaptureOptions {
    return { originRoot, baseCommit, readScope, changePolicy, git: this.#ports.git };
  }

  async run(attemptId: string, options: ContainedRunOptions = {}): Promise<ContainedAnswer> {
    if (!isAttemptId(attemptId)) return NO_SUCH_ATTEMPT;
    // The hold lasts as long as the agent runs, so another instance that tries to change the
    // attempt meanwhile is told that it is in use. The record is read by the run itself, inside
    // the hold.
    return await this.#serial(attemptId, () => this.#runs.run(attemptId, options));
  }

  async verify(attemptId: string, verifier: ContainedVerifier, signal?: AbortSignal): Promise<ContainedAnswer> {
    return await this.#withRecord(attemptId, async (record) => {
      if (record.state !== 'awaiting-review') return wrongAttemptState(record);
      const snapshot = await this.#store.snapshotOf(record);
      if (!snapshot) return snapshotGone(record);
      // The verification works in a further copy, which needs its own place.
      const place = await this.#reserveCopy(record, snapshot);
      if (place && 'code' in place) return containedFailure(place.code, place.detail, record);
      const { attempts, generationsRoot } = this.#store;
      const { verifications, changeSet, originRoot } = record;
      const { launcher, platform, osBuild } = this.#ports;
      const id = randomUUID();
      try {
        // Goes to the disk before the verifier starts. After a crash in between, recovery
        // recognises the state and reopens the review.
        await attempts.write({
          ...record,
          state: 'verifying',
          verifications: [...verifications, { id, result: null }],
        });
        // The label adds the first 12 hex digits of the id's hash to the attempt id, so several
        // verifications of one attempt carry different labels while each stays short.
        const result = await runVerificationGeneration({
          verifier,
          storeRoot: generationsRoot,
          attemptId,
          now: this.#now,
          snapshot,
          changeSet,
          platform,
          osBuild: osBuild(),
          label: `${attemptId}-${hash('sha256', id, 'hex').slice(0, 12)}`,
          originRoot,
          launcher,
          signal,
        });
        // Built from the record as it was before the verification, not from the one just written.
        // That restores the state awaiting review and puts the result in place of the null entry
        // instead of adding a second one.
        const reported = { ...record, verifications: [...verifications, { id, result }] };
        return containedSuccess(await attempts.write(reported));
      } catch (error) {
        const { message } = error as Error;
        // Writing the earlier record back reopens the review and drops the entry of this
        // verification, so a verifier that failed to run leaves no trace in the list.
        return containedFailure(errorCode(error) ?? 'agent_verification_failed', message, await attempts.write(record));
      } finally {
        place?.release();
      }
    });
  }

  async #reserveCopy(
    { originRoot }: ContainedAttemptRecord,
    { manifest }: WorkspaceSnapshot,
  ): Promise<CapacityReservation | CapacityRefusal | undefined> {
    // Estimates the new copy from the manifest of the first: entries of 100 and 200 bytes ask for
    // 300 bytes and 2 entries. An empty manifest gives 0 for both.
    const bytes = manifest.entries.reduce((sum, { size }) => sum + size, 0);
    const estimate = { bytes, entries: manifest.entries.length };
    return await this.#ports.sharedCapacity?.reserveGeneration(originKeyAt(originRoot), estimate, this.#ports.root);
  }

  async apply(
    attemptId: string,
    { key, reviewedDigest, beforeMutation }: ContainedApplyOptions,
  ): Promise<ContainedAnswer> {
    return await this.#withRecord(attemptId, async (record) => {
      const { state, changeSet, originRoot, applyKey } = record;
      // A caller that lost the answer can repeat the call with its key and gets the same success
      // without a second change to the project. Another key falls through to the refusal by state.
      if (state === 'applied' && applyKey === key) return containedSuccess(record);
      if (state !== 'awaiting-review' || !changeSet) return wrongAttemptState(record);
      // The digest ties the apply to the very changes that the caller has reviewed. Nothing has
      // been reserved or written at this point.
      if (changeSet.digest !== reviewedDigest) {
        return containedFailure('workspace_review_stale', 'the attempt is not at the reviewed change set', record);
      }
      const snapshot = await this.#store.snapshotOf(record);
      if (!snapshot) return snapshotGone(record);
      const place = await this.#ports.sharedCapacity?.reserveRecovery(CONTAINED_INSTALLATION);
      if (place && 'code' in place) return containedFailure(place.code, place.detail, record);
      // The state and the key are on the disk before the project is touched, so a start after a
      // crash knows that an apply was under way.
      const applying = await this.#beginApply({ ...record, applyKey: key }, place);
      const journalFile = this.#store.attempts.journalFileOf(attemptId);
      try {
        await applyChangeSet({
          originRoot,
          snapshot,
          changeSet,
          capture: this.#captureOf(record),
          journalFile,
          attemptId,
          key,
          ...(beforeMutation && { beforeMutation }),
        });
      } catch (error) {
        // Covers only errors of the apply itself. Finishing stands outside the try, because by
        // then the project has its changes and the failure would be one of cleanup.
        return await this.#settleFailedApply(applying, error);
      }
      return await this.#finishApplied(applying);
    });
  }

  /** From then on the record itself counts against the capacity. */
  async #beginApply(
    record: ContainedAttemptRecord,
    place: CapacityReservation | undefined,
  ): Promise<ContainedAttemptRecord> {
    // The place is given back only after the write, which leaves no moment in which neither of
    // them counts. A failed write gives it back too.
    try {
      return await this.#store.attempts.write({ ...record, state: 'applying', outcome: null });
    } finally {
      place?.release();
    }
  }

  /** Judges at once, from the disk alone, what an apply left that stopped part-way. */
  async #settleFailedApply(applying: ContainedAttemptRecord, error: unknown): Promise<ContainedAnswer> {
    const { attempts, release } = this.#store;
    const { code, detail } = failureOf(error);
    const journalFile = attempts.journalFileOf(applying.attemptId);
    const settled = await recoverContainedApply(applying, journalFile, attempts.write, release);
    // What lies on the disk outweighs the error: if the settlement finds the changes in place, the
    // caller gets a success.
    if (settled.state === 'applied') return containedSuccess(settled);
    // The project is as it was, and the original code tells why. In the tests a file saved in the
    // meantime ends here with workspace_input_stale and an attempt that is open for review again.
    if (settled.state !== 'recovery-required') return containedFailure(code, detail, settled);
    const outcome = { code: 'workspace_apply_recovery_required', detail };
    // Stored with the record, so a later inspection still shows why the owner has to choose.
    return containedFailure(outcome.code, detail, await attempts.write({ ...settled, outcome }));
  }

  async #finishApplied(record: ContainedAttemptRecord): Promise<ContainedAnswer> {
    const { attempts, release } = this.#store;
    const journalFile = attempts.journalFileOf(record.attemptId);
    // An error here concerns what remains to be tidied after the changes went in, so it is
    // answered as a need for recovery and not as a failed apply.
    const { record: settled, error } = await finishContainedApply(record, journalFile, attempts.write, release);
    return error === null
      ? containedSuccess(settled)
      : containedFailure('workspace_apply_recovery_required', error, settled);
  }

  async discard(attemptId: string): Promise<ContainedAnswer> {
    return await this.#withRecord(attemptId, (record) => this.#discard(record));
  }

  async #discard(record: ContainedAttemptRecord): Promise<ContainedAnswer> {
    const { state, recovery, attemptId, originRoot } = record;
    // A missing recovery offers nothing. While an attempt is running, verifying or applying it
    // can't be discarded either, since work on it may be unfinished.
    const isRecoverable = state === 'recovery-required' && (recovery?.allowed.includes('discard') ?? false);
    if (!isRecoverable && !['admitted', 'awaiting-review', 'scan-refused'].includes(state)) {
      return wrongAttemptState(record);
    }
    if (isRecoverable) {
      try {
        // The journal goes before the record ends: for a discarded attempt recovery only releases
        // the copy and would not look at a journal any more. If retiring fails, the record stays
        // as it is and the choice remains open.
        await retireApplyJournal(originRoot, this.#store.attempts.journalFileOf(attemptId));
      } catch (error) {
        return containedFailure('workspace_apply_conflict', (error as Error).message, record);
      }
    }
    return await this.#runs.end({ ...record, recovery: null, process: null }, 'discarded');
  }

  async resolveRecovery(attemptId: string, action: RecoveryAction): Promise<ContainedAnswer> {
    return await this.#withRecord(attemptId, async (record) => {
      const { state, recovery, originRoot } = record;
      // Only what the last look at the disk allowed is accepted, so an action that was offered
      // earlier but no longer fits is refused.
      if (state !== 'recovery-required' || !recovery?.allowed.includes(action)) {
        return containedFailure('agent_attempt_state', `${action} is not offered for this attempt`, record);
      }
      // Calls the inner method because the hold is already taken here.
      if (action === 'discard') return await this.#discard(record);
      // Stands before the snapshot is read, since finishing needs only the journal. It therefore
      // still works when the copy is already gone.
      if (action === 'finish-cleanup') return await this.#finishApplied(record);
      const snapshot = await this.#store.snapshotOf(record);
      if (!snapshot) return snapshotGone(record);
      const { attempts } = this.#store;
      const journalFile = attempts.journalFileOf(attemptId);
      try {
        if (action === 'continue-apply') {
          await continueApply(originRoot, snapshot, journalFile);
          // Awaited inside the try, so an error thrown while finishing is classified below like
          // one from continuing.
          return await this.#finishApplied(record);
        }
        await rollbackApply(originRoot, snapshot, journalFile);
        // Only after the rollback is complete, because the journal is what a further try would
        // work from if it stopped part-way.
        await retireApplyJournal(originRoot, journalFile);
      } catch (error) {
        const journal = await readApplyJournal(journalFile);
        // The failed try may have changed files, so the offered actions are worked out anew from
        // the journal and the project. Without a readable journal the earlier offer stands.
        const fresh = journal ? await classifyApplyJournal(originRoot, journal) : recovery;
        const { code, detail } = failureOf(error);
        return containedFailure(code, detail, await attempts.write({ ...record, recovery: fresh }));
      }
      // Back to the state before the apply. The change set and the copy are kept, so the same
      // review can be applied again.
      const back = { state: 'awaiting-review', applyKey: null, recovery: null, outcome: null } as const;
      return containedSuccess(await attempts.write({ ...record, ...back }));
    });
  }
}

/**
 * Ties the record to its copy by the generation id and writes out the defaults: a missing scope
 * means the whole project, missing sealed inputs mean none.
 */
function admittedRecord(request: ContainedAdmission, snapshot: WorkspaceSnapshot): ContainedAttemptRecord {
  const { attemptId, taskId, mode, originRoot, baseCommit, changePolicy, runtime } = request;
  return {
    format: CONTAINED_ATTEMPT_FORMAT,
    attemptId,
    taskId,
    mode,
    originRoot,
    baseCommit,
    readScope: request.readScope ?? ['**'],
    changePolicy,
    sealedInputs: request.sealedInputs ?? [],
    runtime,
    state: 'admitted',
    outcome: null,
    generationId: snapshot.layout.id,
    process: null,
    changeSet: null,
    rejected: null,
    verifications: [],
    recovery: null,
    applyKey: null,
  };
}

function originKeyAt(originRoot: string): string {
  // Throws when the project folder is gone. Without shared capacity it isn't called at all, since
  // an optional call skips its arguments as well. The bigint form keeps large file numbers exact,
  // where plain numbers are rounded above 2^53.
  return originKey(statSync(originRoot, { bigint: true }));
}

function failureOf(error: unknown): { readonly code: string; readonly detail: string } {
  const { message } = error as Error;
  // Only errors of the apply carry a code that callers may rely on. Others, such as one from the
  // file system, share a general code and keep their message as the detail.
  return { code: error instanceof WorkspaceApplyError ? error.code : 'workspace_apply_failed', detail: message };
}
