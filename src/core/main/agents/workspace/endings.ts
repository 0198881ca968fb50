/** The ways in which a lease ends: given up, or applied and cleaned up. */
import type { LeaseAnswer, LeaseView } from '#contracts/shared/ai-tasks/leases.ts';
import { readApplyJournal } from '../containment/apply/journal-file.ts';
import { classifyApplyJournal, retireApplyJournal } from '../containment/apply/recovery.ts';
import { leaseFailure, leaseSuccess, wrongState } from './answers.ts';
import { resumeFor } from './applying.ts';
import type { ContainedLeases } from './contained.ts';
import type { LeaseOwner, LeaseRecord } from './contract.ts';
import type { LeaseCore } from './core.ts';
import type { LeaseInteractiveRuns } from './interactive-runs.ts';
import { isMutableBeforeScan } from './states.ts';

/**
 * Tells that the work itself is over and only the removal of the copy or the journal is in doubt.
 */
const UNCERTAIN = 'workspace_cleanup_uncertain';
const REMOVAL_UNCONFIRMED = 'the generation could not be confirmed removed';

export interface LeaseEndingPorts {
  readonly runs: Pick<LeaseInteractiveRuns, 'join' | 'revoke'>;
  readonly contained: ContainedLeases;
}

/**
 * Each ending writes its intent first, then retires the apply journal, then releases the copy, and
 * closes the record last. Whatever step fails, the record is left in a state that says how to go
 * on.
 */
export class LeaseEndings {
  readonly #core: LeaseCore;
  readonly #ports: LeaseEndingPorts;

  constructor(core: LeaseCore, ports: LeaseEndingPorts) {
    this.#core = core;
    this.#ports = ports;
  }

  async discard(owner: LeaseOwner, leaseId: string): Promise<LeaseAnswer<LeaseView>> {
    return await this.#core.ownedSerial(owner, leaseId, async (record) => {
      // The owner alone may not discard a lease that a workstream holds. `giveUp` has no such
      // check, so its callers must have settled that.
      if (record.workstreamId) {
        return leaseFailure('workspace_workstream_retained', 'the exact workstream must discard this lease');
      }
      return await this.giveUp(record);
    });
  }

  /** For a lease that nothing was done in. */
  async close(owner: LeaseOwner, leaseId: string): Promise<LeaseAnswer<LeaseView>> {
    return await this.#core.ownedSerial(owner, leaseId, async (record) => {
      const { state, mode, writes, backend } = record;
      // Closing twice is no error: the second call answers the closed lease as it is.
      if (state === 'closed') return await this.#answer(record);
      if (record.workstreamId) {
        return leaseFailure('workspace_workstream_retained', 'an active workstream retains this lease');
      }
      // An isolated lease is clean only while it is ready and without a single write. For other
      // modes the number of writes doesn't matter here.
      const isClean = mode !== 'isolated' || (state === 'ready' && writes === 0);
      if (!isClean || !isMutableBeforeScan(state)) {
        return leaseFailure('workspace_lease_dirty', 'the lease holds work to apply or discard');
      }
      if (backend === 'contained') await this.#ports.contained.discard(record);
      // The record is fetched again because the contained discard may have written a newer one.
      return await this.discardRecord(this.#core.get(leaseId) ?? record);
    });
  }

  /**
   * A refusal from the contained side ends it here, with the record not yet marked as discarding.
   */
  async giveUp(record: LeaseRecord): Promise<LeaseAnswer<LeaseView>> {
    const refusal = record.backend === 'contained' ? await this.#ports.contained.discard(record) : null;
    return refusal ?? (await this.discardRecord(record));
  }

  async discardRecord(record: LeaseRecord): Promise<LeaseAnswer<LeaseView>> {
    const { leaseId, originRoot, state } = record;
    // A lease in recovery can be discarded only if its recovery allows that. One already
    // `discarding` is let in, so that an interrupted discard can be taken up again.
    const isAdmitted =
      isMutableBeforeScan(state) ||
      ['awaiting-review', 'preparing', 'discarding'].includes(state) ||
      (state === 'recovery-required' && (record.recovery?.allowed.includes('discard') ?? false));
    if (!isAdmitted) return wrongState(state);
    // Running work is joined before the state changes, and nothing is removed until it is.
    await this.#ports.runs.join(leaseId);
    const intent = { operation: 'discard', key: null } as const;
    // The intent is written before anything is removed. A discard that is taken up again has it
    // already and skips the write.
    let current =
      state === 'discarding'
        ? record
        : await this.#core.write(record, { state: 'discarding', intent, resumeOperation: 'discard' });
    this.#ports.runs.revoke(leaseId);
    const journalFile = this.#core.records.fileOf(leaseId, '.apply');
    try {
      // The journal goes before the copy. If it can't be retired, the copy stays for the recovery.
      await retireApplyJournal(originRoot, journalFile);
    } catch (error) {
      // With a readable journal the recovery is judged afresh; otherwise the one in the record is
      // kept, as there is nothing better to go by.
      const journal = await readApplyJournal(journalFile).catch(() => null);
      const recovery = journal ? await classifyApplyJournal(originRoot, journal) : current.recovery;
      const resumeOperation = resumeFor(recovery?.allowed ?? []);
      await this.#core.write(current, { state: 'recovery-required', recovery, resumeOperation });
      return leaseFailure('workspace_apply_recovery_required', (error as Error).message);
    }
    if (await this.#core.snapshots.release(current)) {
      current = await this.#core.write(current, { state: 'discarded', resumeOperation: null });
      // The intent stays through `discarded` and is cleared only with `closed`, so a stop between
      // the two writes still shows what was going on.
      current = await this.#core.write(current, { state: 'closed', intent: null });
    } else current = await this.#uncertain(current, REMOVAL_UNCONFIRMED);
    return await this.#answer(current);
  }

  async #answer(record: LeaseRecord): Promise<LeaseAnswer<LeaseView>> {
    return leaseSuccess(await this.#core.view(record));
  }

  /**
   * Call it once the changes are in the workspace. `applied` is written before the cleanup, so
   * trouble with the cleanup can't make the apply look undone.
   */
  async finishApplied(record: LeaseRecord): Promise<LeaseRecord> {
    this.#core.tellMoves(record.originRoot, record.changeSet?.entries);
    const applied = await this.#core.write(record, {
      state: 'applied',
      intent: { operation: 'finish-cleanup', key: record.apply?.key ?? null },
      resumeOperation: 'finish-cleanup',
      recovery: null,
      outcome: null,
      apply: record.apply && { ...record.apply, outcome: 'applied' },
    });
    return await this.finishCleanup(applied);
  }

  /** The copy goes last: until the journal is gone, it is the way back. */
  async finishCleanup(record: LeaseRecord): Promise<LeaseRecord> {
    const { leaseId, originRoot } = record;
    // A failure becomes false instead of an error, so that the record can still be written as
    // uncertain below.
    const isRetired = await retireApplyJournal(originRoot, this.#core.records.fileOf(leaseId, '.apply')).then(
      () => true,
      () => false,
    );
    // The order of the two conditions matters: the release isn't even tried while the journal
    // remains.
    if (isRetired && (await this.#core.snapshots.release(record))) {
      return await this.#core.write(record, { state: 'closed', intent: null, resumeOperation: null });
    }
    // The two cases need different help: a copy that wouldn't go, or a journal that could not be
    // retired in the original directory.
    const detail = isRetired
      ? REMOVAL_UNCONFIRMED
      : 'restore the original workspace directory and restart Vorn to complete apply cleanup';
    return await this.#uncertain(record, detail);
  }

  /**
   * Also used after a discard. From here on, both kinds of ending are resumed as `finish-cleanup`,
   * and the caller gets a record, not an error.
   */
  #uncertain(record: LeaseRecord, detail: string): Promise<LeaseRecord> {
    return this.#core.write(record, {
      state: 'cleanup-uncertain',
      resumeOperation: 'finish-cleanup',
      outcome: { code: UNCERTAIN, detail },
    });
  }
}
