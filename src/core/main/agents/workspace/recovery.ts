/** Settles what a crash left of leases, from what lies on the disk. What another running host works with is left alone. */
import { existsSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { noneIfMissing } from '../../filesystem/file-errors.ts';
import { retireApplyJournal } from '../containment/apply/recovery.ts';
import { discardGeneration, isGenerationId, readGenerationReceipt } from '../containment/snapshot/generations.ts';
import { isLeaseId } from './answers.ts';
import type { LeaseApplies } from './applying.ts';
import type { ContainedLeases } from './contained.ts';
import type { LeaseRecord, LeaseRecoveryReport } from './contract.ts';
import type { LeaseCore } from './core.ts';
import type { LeaseEndings } from './endings.ts';
import type { LeaseOpenings } from './opening.ts';
import type { LeaseScans } from './scanning.ts';
import type { LeaseSessionCheckpoints } from './session-checkpoints.ts';
import { keepsGeneration } from './states.ts';
import type { LeaseVerificationCopies } from './verification/copies.ts';

/**
 * Recovery picks the routine that fits a lease's state, and these neighbours do the work. They are
 * cut down to the methods used here.
 */
export interface LeaseRecoveryPorts {
  readonly openings: Pick<LeaseOpenings, 'forget'>;
  readonly scans: Pick<LeaseScans, 'completeScan'>;
  readonly applies: Pick<LeaseApplies, 'settle' | 'review'>;
  readonly endings: Pick<LeaseEndings, 'discardRecord' | 'finishCleanup'>;
  readonly checkpoints: Pick<LeaseSessionCheckpoints, 'settle'>;
  readonly contained: ContainedLeases;
  /**
   * Generation ids in open belong to copies in use for a verification; the sweep passes over them.
   */
  readonly copies: Pick<LeaseVerificationCopies, 'open'>;
  /** One lease that can't be settled keeps none of the others waiting. */
  readonly reportFailure: (leaseId: string, error: unknown) => void;
}

export class LeaseRecovery {
  readonly #core: LeaseCore;
  readonly #ports: LeaseRecoveryPorts;

  constructor(core: LeaseCore, ports: LeaseRecoveryPorts) {
    this.#core = core;
    this.#ports = ports;
  }

  /**
   * Leases are settled before copies are swept, because settling can change which copies are still
   * referenced. The count joins both: two settled leases and one removed copy give 3.
   */
  async recover(): Promise<LeaseRecoveryReport> {
    await this.#core.open();
    const { records } = this.#core;
    let settled = 0;
    for (const { leaseId } of records.all()) {
      try {
        const isSettled = await records.serial(leaseId, () => this.#settle(leaseId), 0);
        if (isSettled) settled += 1;
      } catch (error) {
        this.#ports.reportFailure(leaseId, error);
      }
      records.letGo(leaseId);
    }
    // Handed to the sweep to be filled in, so what it removed before failing is still counted.
    const swept = { removed: 0, uncertain: [] as string[] };
    await this.#sweep(swept).catch((error: unknown) => this.#ports.reportFailure('generations', error));
    return { settled: settled + swept.removed, cleanupUncertain: Object.freeze(swept.uncertain) };
  }

  /**
   * Reads the record anew inside the lease's turn, as it may have changed since the list was made.
   * A new revision counts as settled, and so does a record that is gone: undefined differs from a
   * revision such as 3. A record returned unchanged does not count.
   */
  async #settle(leaseId: string): Promise<boolean> {
    const record = this.#core.get(leaseId);
    if (!record) return false;
    const recovered = await this.#recoverOne(record);
    return recovered?.revision !== record.revision;
  }

  async #recoverOne(record: LeaseRecord): Promise<LeaseRecord | undefined> {
    const { leaseId, originRoot, state } = record;
    const { openings, scans, applies, endings, checkpoints, contained } = this.#ports;
    // Comes before the look at backend and state, since an interrupted session apply has to be
    // settled whatever state the lease is in.
    if (record.sessionCheckpoint) return await checkpoints.settle(record);
    if (record.backend === 'contained') return await contained.sync(record);
    switch (state) {
      case 'preparing':
        await openings.forget(record);
        return undefined;
      case 'scanning':
        // The scan is run again from the copy; nothing of the interrupted one is needed.
        return await scans.completeScan(record);
      case 'applying':
        return await applies.settle(record, 'the host stopped while the apply ran');
      case 'recovery-required':
        return await applies.review(record);
      case 'discarding':
        await endings.discardRecord(record);
        // Fetched again because the record in hand is from before the discard.
        return this.#core.get(leaseId);
      case 'applied':
      case 'discarded':
      case 'cleanup-uncertain':
        return await endings.finishCleanup(record);
      case 'closed':
        // A crash after closing can leave these files behind. Force makes a missing one no error,
        // and returning the same record keeps this tidying out of the count.
        await rm(this.#core.records.fileOf(leaseId, '.snapshot'), { force: true });
        await retireApplyJournal(originRoot, this.#core.records.fileOf(leaseId, '.apply'));
        return record;
      default:
        if (!isForgotten(record)) return record;
        await endings.discardRecord(record);
        return this.#core.get(leaseId);
    }
  }

  /** Removes the copies that no lease has any more. */
  async #sweep(swept: { removed: number; readonly uncertain: string[] }): Promise<void> {
    const { generationsRoot } = this.#core.snapshots;
    for (const id of (await namesIn(generationsRoot)).filter(isGenerationId)) {
      // Both checks come before the receipt is read, so a copy in use is not reported as uncertain
      // for a bad receipt.
      if (this.#ports.copies.open.has(id) || this.#isReferenced(id)) continue;
      const receipt = await readGenerationReceipt(generationsRoot, id);
      // Without a receipt that names a lease nobody can tell whose copy this is, so it stays and
      // is reported.
      if (!receipt || !isLeaseId(receipt.attemptId)) {
        swept.uncertain.push(id);
        continue;
      }
      const { attemptId } = receipt;
      // Its lease may have been made after this host has read the others.
      const isGone = await this.#core.records.serial(attemptId, () => this.#discard(attemptId, receipt), 0);
      this.#core.records.letGo(attemptId);
      // The answer has three values: true was removed, false could not be and is reported, null is
      // still needed and is passed over in silence.
      if (isGone === false) swept.uncertain.push(id);
      if (isGone === true) swept.removed += 1;
    }
  }

  /**
   * Naming the copy is not enough. The lease must also be in a state that keeps it, or a finished
   * lease would hold its copy for good.
   */
  #isReferenced(generationId: string): boolean {
    const { records } = this.#core;
    return records.all().some((record) => record.generationId === generationId && keepsGeneration(record.state));
  }

  /** Null for a copy that is needed after all. */
  async #discard(leaseId: string, receipt: { id: string; dev: string; ino: string }): Promise<boolean | null> {
    // Asked a second time, now within the lease's turn, as the sweep's first look may be out of
    // date.
    if (this.#isReferenced(receipt.id)) return null;
    const { records, snapshots } = this.#core;
    if (records.isUnread(leaseId)) return false;
    // The record may be damaged in the middle of an apply, whose way back the copy is.
    if (!records.get(leaseId) && existsSync(records.fileOf(leaseId, '.apply'))) return false;
    // A failure to remove becomes false, so one stubborn copy does not end the sweep for the
    // others.
    return await discardGeneration(snapshots.generationsRoot, receipt).catch(() => false);
  }
}

/** It was made for the result of an automation, of which nobody learnt: its attempt stands in no ledger. */
function isForgotten({ automation, attemptId, workstreamId }: LeaseRecord): boolean {
  // An attempt 'output-7' of an automation without a workstream is forgotten; with a workstream id
  // it is kept.
  return automation && !workstreamId && attemptId.startsWith('output-');
}

function namesIn(directory: string): Promise<readonly string[]> {
  return readdir(directory).catch(noneIfMissing);
}
