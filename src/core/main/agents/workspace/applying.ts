/** Carries reviewed changes into the project, and finishes or takes back what was cut short. */
import type {
  LeaseAnswer,
  LeaseApplyRequest,
  LeaseRecoveryAction,
  LeaseView,
} from '#contracts/shared/ai-tasks/leases.ts';
import { applyChangeSet } from '../containment/apply/apply.ts';
import type { RecoveryAction } from '../containment/apply/contract.ts';
import { readApplyJournal } from '../containment/apply/journal-file.ts';
import {
  classifyApplyJournal,
  continueApply,
  recoveryDetail,
  retireApplyJournal,
  rollbackApply,
  sweepApplyTemporaries,
} from '../containment/apply/recovery.ts';
import type { CapacityReservation } from '../containment/capacity/shared-capacity.ts';
import { askVisibleReview } from '../containment/review/change-review.ts';
import { GENERATION_GONE, leaseFailure, leaseSuccess, NO_SUCH_LEASE, wrongState } from './answers.ts';
import type { ContainedLeases } from './contained.ts';
import type { LeaseApplyOptions, LeaseOutcome, LeaseOwner, LeaseRecord } from './contract.ts';
import type { LeaseCore } from './core.ts';
import type { LeaseEndings } from './endings.ts';
import { captureOf } from './opening.ts';

/**
 * Serves both as the outcome stored in the record and as the code of the answer when an apply
 * leaves the project half changed.
 */
const RECOVERY_REQUIRED = 'workspace_apply_recovery_required';

export interface LeaseApplyPorts {
  readonly contained: ContainedLeases;
  readonly endings: LeaseEndings;
  /**
   * Called before an apply first changes the project, and before a recovery continues or rolls
   * back.
   */
  readonly onDispatchedEffect: (pluginId: string) => unknown;
  /** Holds a place among the applies that may be cut short; null where none are counted. */
  readonly reserveRecovery: (record: LeaseRecord) => Promise<CapacityReservation | LeaseOutcome | null>;
}

/**
 * `apply` and `resolveRecovery` take their place in the lease's order themselves. `settle` and
 * `review` don't: they work on the record they are given, so a caller outside that order could
 * overwrite newer state.
 */
export class LeaseApplies {
  readonly #core: LeaseCore;
  readonly #ports: LeaseApplyPorts;

  constructor(core: LeaseCore, ports: LeaseApplyPorts) {
    this.#core = core;
    this.#ports = ports;
  }

  /**
   * Checks everything that can refuse cheaply, then asks the person, and only then enters the
   * project's own order to change files.
   */
  async apply(
    owner: LeaseOwner,
    leaseId: string,
    reviewed: LeaseApplyRequest,
    { confirmVisibleReview = null, workstreamId }: LeaseApplyOptions = {},
  ): Promise<LeaseAnswer<LeaseView>> {
    const { revision, reviewedDigest, idempotencyKey: key } = reviewed;
    return await this.#core.ownedSerial(owner, leaseId, async (record) => {
      const { state, mode, changeSet, apply } = record;
      // A repeated request with the key of a finished apply gets the present view. This has to
      // come before the state check, which would refuse the repeat because the lease has left
      // "awaiting-review".
      if (apply?.key === key && apply.outcome === 'applied') return await this.#answer(record);
      // Null and undefined both mean no workstream. A lease that belongs to one is refused to a
      // caller who names none, and the other way round.
      if ((record.workstreamId ?? null) !== (workstreamId ?? null)) {
        return leaseFailure('workspace_workstream_retained', 'the exact workstream must apply this lease');
      }
      // Contained leases branch off before the checks of mode, state and revision, as their
      // attempt keeps its own state. Only the key and the digest go along, not the revision.
      if (record.backend === 'contained') {
        return await this.#ports.contained.applyContained(record, key, reviewedDigest, confirmVisibleReview);
      }
      if (mode !== 'isolated') {
        return leaseFailure('workspace_mode_unsupported', 'only an isolated lease has a change set');
      }
      if (state !== 'awaiting-review' || !changeSet) return wrongState(state);
      // Both must match. A review made at revision 4 is refused at revision 5 even if the digest
      // is still the same.
      if (record.revision !== revision || changeSet.digest !== reviewedDigest) {
        return leaseFailure('workspace_review_stale', 'the lease is not at the reviewed revision and change set');
      }
      // The person may take long, and the host decides by the changes alone whether there is a question.
      const refusal = await askVisibleReview(record, changeSet.entries, changeSet.digest, confirmVisibleReview);
      if (refusal) return leaseFailure(refusal.code, refusal.detail);
      // Ownership may have changed while the person was thinking, so it is asked again before
      // anything is touched.
      if (!this.#core.owned(owner, leaseId)) return NO_SUCH_LEASE;
      return await this.#core.changeProject(() => this.#run(record, reviewed));
    });
  }

  /**
   * Reserves a place, records the intent, changes the files, then closes the lease or settles what
   * is left. Refusals before the write leave the record as it was.
   */
  async #run(record: LeaseRecord, reviewed: LeaseApplyRequest): Promise<LeaseAnswer<LeaseView>> {
    const { leaseId, originRoot, changeSet, owner } = record;
    const { idempotencyKey: key, reviewedDigest, revision } = reviewed;
    const snapshot = await this.#core.snapshot(record);
    const git = this.#core.git();
    if (!snapshot || !changeSet) return GENERATION_GONE;
    if (!git) return leaseFailure('workspace_git_unavailable', 'no Git on this machine');
    // Three answers are possible: null goes on without a place, an outcome (told by its `code`)
    // refuses, and a reservation is held until the record is written.
    const place = await this.#ports.reserveRecovery(record);
    if (place && 'code' in place) return leaseFailure(place.code, place.detail);
    let applying: LeaseRecord;
    try {
      // Written before the first file changes. If the process ended during the apply without this,
      // the project could be partly changed while the lease still said "awaiting-review".
      applying = await this.#core.write(record, {
        state: 'applying',
        intent: { operation: 'apply', key },
        apply: { key, reviewedDigest, revision, outcome: null },
        outcome: null,
      });
    } finally {
      // From here on the record itself counts.
      place?.release();
    }
    try {
      await applyChangeSet({
        originRoot,
        snapshot,
        changeSet,
        capture: captureOf(record, git),
        journalFile: this.#core.records.fileOf(leaseId, '.apply'),
        attemptId: leaseId,
        key,
        beforeMutation: () => this.#ports.onDispatchedEffect(owner.pluginId),
      });
    } catch (error) {
      const failure = failureOf(error);
      // The files decide, not the error. If the change turns out to have landed completely, the
      // answer is a success in spite of the throw. If it never began, the caller gets the error's
      // own code.
      const settled = await this.settle(applying, failure.detail);
      if (settled.apply?.outcome === 'applied') return await this.#answer(settled);
      const isOpen = settled.state === 'recovery-required';
      return leaseFailure(isOpen ? RECOVERY_REQUIRED : failure.code, failure.detail);
    }
    return await this.#answer(await this.#ports.endings.finishApplied(applying));
  }

  async #answer(record: LeaseRecord): Promise<LeaseAnswer<LeaseView>> {
    return leaseSuccess(await this.#core.view(record));
  }

  /** Judges from the disk alone what an apply left that stopped part-way. `detail` tells why it did. */
  async settle(record: LeaseRecord, detail: string): Promise<LeaseRecord> {
    const { leaseId, originRoot } = record;
    const journal = await readApplyJournal(this.#core.records.fileOf(leaseId, '.apply'));
    if (!journal) {
      // It never got as far as the project.
      const back = { state: 'awaiting-review', intent: null, resumeOperation: null, apply: null } as const;
      // Clearing `apply` along with the state lets the same change set be applied again.
      return await this.#core.write(record, back);
    }
    await sweepApplyTemporaries(originRoot, journal);
    const recovery = await classifyApplyJournal(originRoot, journal);
    // When only the cleanup is left, the change is in the project, so nobody needs to be asked.
    if (recovery.allowed.includes('finish-cleanup')) return await this.#ports.endings.finishApplied(record);
    return await this.#core.write(record, {
      state: 'recovery-required',
      failurePhase: 'applying',
      resumeOperation: resumeFor(recovery.allowed),
      recovery,
      outcome: { code: RECOVERY_REQUIRED, detail: recoveryDetail(journal, recovery, detail) },
    });
  }

  /** Judges an apply anew that already waits for the person. */
  async review(record: LeaseRecord): Promise<LeaseRecord> {
    const journal = await readApplyJournal(this.#core.records.fileOf(record.leaseId, '.apply'));
    if (!journal) return record;
    const recovery = await classifyApplyJournal(record.originRoot, journal);
    // An unchanged judgement writes nothing. The comparison is by JSON text, so the order of keys
    // and of the allowed actions counts.
    if (JSON.stringify(recovery) === JSON.stringify(record.recovery)) return record;
    const outcome = { code: RECOVERY_REQUIRED, detail: recoveryDetail(journal, recovery, 'the apply was cut short') };
    return await this.#core.write(record, { recovery, resumeOperation: resumeFor(recovery.allowed), outcome });
  }

  async resolveRecovery(
    owner: LeaseOwner,
    leaseId: string,
    action: LeaseRecoveryAction,
  ): Promise<LeaseAnswer<LeaseView>> {
    return await this.#core.ownedSerial(owner, leaseId, async (found) => {
      if (found.backend === 'contained') return await this.#ports.contained.resolveRecovery(found, action);
      if (found.state !== 'recovery-required') return wrongState(found.state);
      // The files may have changed since the recovery was offered, so the action is checked
      // against a new judgement and not against the stored one.
      const record = await this.review(found);
      if (!record.recovery?.allowed.includes(action)) {
        return leaseFailure('workspace_recovery_unavailable', `${action} is not possible as the files are now`);
      }
      // These two need no snapshot, so they stay possible when its generation is gone. Continuing
      // and rolling back both read from it.
      if (action === 'discard') return await this.#ports.endings.discardRecord(record);
      if (action === 'finish-cleanup') return await this.#answer(await this.#ports.endings.finishApplied(record));
      const snapshot = await this.#core.snapshot(record);
      if (!snapshot) return GENERATION_GONE;
      const { originRoot } = record;
      const journalFile = this.#core.records.fileOf(leaseId, '.apply');
      try {
        await this.#ports.onDispatchedEffect(record.owner.pluginId);
        if (action === 'continue-apply') {
          await continueApply(originRoot, snapshot, journalFile);
          return await this.#answer(await this.#ports.endings.finishApplied(record));
        }
        await rollbackApply(originRoot, snapshot, journalFile);
        // The journal goes only after the rollback has succeeded, because `settle` and `review`
        // judge by it. If the rollback throws, it is still there for the next attempt.
        await retireApplyJournal(originRoot, journalFile);
      } catch (error) {
        // A continuation or rollback that failed part-way may have changed what is possible, so
        // the offer is renewed before the failure is answered.
        await this.review(this.#core.get(leaseId) ?? record);
        const { code, detail } = failureOf(error);
        return leaseFailure(code, detail);
      }
      const back = { intent: null, resumeOperation: null, recovery: null, apply: null, outcome: null } as const;
      return await this.#answer(await this.#core.write(record, { ...back, state: 'awaiting-review' }));
    });
  }
}

/**
 * The order of preference. With "discard" and "rollback-apply" allowed, `resumeFor` gives
 * "rollback-apply", whatever their order in the input; with nothing allowed it gives null.
 */
const ORDER: readonly RecoveryAction[] = ['finish-cleanup', 'continue-apply', 'rollback-apply', 'discard'];

/** What the owner should do first of all that it may. */
export function resumeFor(allowed: readonly RecoveryAction[]): RecoveryAction | null {
  return ORDER.find((action) => allowed.includes(action)) ?? null;
}

/**
 * Keeps codes of this subsystem and replaces foreign ones: an ENOENT from the file system becomes
 * "workspace_apply_failed", with its message kept as the detail.
 */
function failureOf(error: unknown): LeaseOutcome {
  const { code, message } = error as { readonly code?: unknown; readonly message: string };
  const isOwn = typeof code === 'string' && code.startsWith('workspace_');
  return { code: isOwn ? code : 'workspace_apply_failed', detail: message };
}
