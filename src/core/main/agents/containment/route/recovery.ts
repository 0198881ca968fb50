/** Settles what a crash left of contained attempts, from what lies on the disk. */
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { recoverContainedApply } from '../apply/settlement.ts';
import type { GenerationReceipt } from '../snapshot/contract.ts';
import { discardGeneration, isGenerationId, readGenerationReceipt } from '../snapshot/generations.ts';
import { isAttemptId } from './admission.ts';
import { type ContainedAttemptRecord, type ContainedRecoveryReport, TERMINAL } from './contract.ts';
import type { ContainedRuns } from './running.ts';
import type { ContainedStore } from './store.ts';

/**
 * Works in two passes under the hold of each attempt: first the records are brought to a state
 * that can be worked with, then copies that no live record needs are removed. An attempt that is
 * held elsewhere is skipped in both.
 */
export class ContainedRecovery {
  readonly #store: ContainedStore;
  readonly #runs: Pick<ContainedRuns, 'settleSurvivors' | 'end'>;

  constructor(store: ContainedStore, runs: Pick<ContainedRuns, 'settleSurvivors' | 'end'>) {
    this.#store = store;
    this.#runs = runs;
  }

  async recover(): Promise<ContainedRecoveryReport> {
    const { attempts, generationsRoot } = this.#store;
    let settled = 0;
    for (const attemptId of await attempts.ids()) {
      // What another instance works with needs no recovery.
      if (await attempts.serial(attemptId, () => this.#settle(attemptId), 0)) settled += 1;
    }
    const uncertain: string[] = [];
    // A folder that can't be listed counts as empty. Copies come after the records because the
    // sweep judges them by the states just settled.
    for (const id of (await readdir(generationsRoot).catch(() => [])).filter(isGenerationId)) {
      const receipt = await readGenerationReceipt(generationsRoot, id);
      const isGone = receipt && isAttemptId(receipt.attemptId) ? await this.#sweep(receipt) : false;
      // Three answers are told apart: false is reported as uncertain, true counts as settled, and
      // null is neither, because the copy is needed or its attempt is held.
      if (isGone === false) uncertain.push(id);
      if (isGone === true) settled += 1;
    }
    // Comes last, so that the sweep could still read the records that are dropped here.
    await attempts.prune();
    return Object.freeze({ settled, cleanupUncertain: Object.freeze(uncertain) });
  }

  async #settle(attemptId: string): Promise<boolean> {
    const record = await this.#store.attempts.read(attemptId);
    return record !== null && !isSame(await this.#recoverOne(record), record);
  }

  async #recoverOne(record: ContainedAttemptRecord): Promise<ContainedAttemptRecord | null> {
    const { attempts, release } = this.#store;
    const { attemptId, state } = record;
    switch (state) {
      case 'running': {
        // Has to come before the end of the run, which releases the copy that a living process may
        // still be writing to.
        const unjoined = await this.#runs.settleSurvivors(record, 'a process of the interrupted run is still alive');
        if (unjoined) return unjoined;
        const why = { code: 'agent_attempt_interrupted', detail: 'the host stopped while the attempt ran' };
        await this.#runs.end({ ...record, process: null }, 'interrupted', why);
        // Ending answers with a view for callers, so the stored record is read again for the
        // comparison.
        return await attempts.read(attemptId);
      }
      case 'verifying':
        // The project is untouched by a verification, so the review simply reopens. The entry of
        // the broken verification stays in the list with a null result.
        return await attempts.write({ ...record, state: 'awaiting-review' });
      case 'applying':
      case 'applied':
      case 'recovery-required':
        return await recoverContainedApply(
          record,
          attempts.journalFileOf(attemptId),
          async (next) => (isSame(next, record) ? record : await attempts.write(next)),
          release,
        );
      case 'interrupted':
      case 'discarded':
        // Removing the copy may have failed when the attempt ended, so each start tries again
        // until the record is pruned.
        await release(record).catch(() => {});
        return record;
      default:
        return record;
    }
  }

  /** Null for a copy that is needed after all, or that another instance may be making. */
  async #sweep(receipt: GenerationReceipt): Promise<boolean | null> {
    const { attempts, generationsRoot } = this.#store;
    const { attemptId, id } = receipt;
    const sweep = async (): Promise<boolean | null> => {
      const record = await attempts.read(attemptId);
      // An attempt id can be admitted again after its end, and then names a new copy. The old one
      // no longer matches and is swept even though the record is live.
      if (record?.generationId === id && !TERMINAL.includes(record.state)) return null;
      // The record may be unreadable in the middle of an apply, whose way back the copy is.
      if (!record && existsSync(attempts.journalFileOf(attemptId))) return false;
      return await discardGeneration(generationsRoot, receipt).catch(() => false);
    };
    return await attempts.serial(attemptId, sweep, 0);
  }
}

function isSame(left: ContainedAttemptRecord | null, right: ContainedAttemptRecord): boolean {
  // Compares the text, so the order of the keys counts too. Spreading a record keeps that order. A
  // missing record becomes "null" and equals no record.
  return JSON.stringify(left) === JSON.stringify(right);
}
