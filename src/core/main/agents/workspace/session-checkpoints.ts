/** Applies of a session's review, which a crash may stop between the files and the task's ledger. */
import path from 'node:path';
import type { ApplyInput } from '../containment/apply/contract.ts';
import { readApplyJournal } from '../containment/apply/journal-file.ts';
import type { ApplyPublication } from '../containment/apply/publication.ts';
import { settleSessionApply } from '../containment/apply/session-settlement.ts';
import { generationLayout } from '../containment/snapshot/generations.ts';
import { leaseError, leaseSuccess, NO_SUCH_LEASE } from './answers.ts';
import type { LeaseOwner, LeaseRecord } from './contract.ts';
import type { LeaseCore } from './core.ts';
import { UNSCANNED } from './states.ts';

/** What the ledger says of a change that belongs to an apply. */
export type PublicationOutcome = (publication: ApplyPublication) => Promise<'committed' | 'unchanged' | 'conflict'>;

export class LeaseSessionCheckpoints {
  readonly #core: LeaseCore;
  readonly #outcomeOf: PublicationOutcome;

  constructor(core: LeaseCore, outcomeOf: PublicationOutcome) {
    this.#core = core;
    this.#outcomeOf = outcomeOf;
  }

  async run(owner: LeaseOwner, leaseId: string, input: ApplyInput, mutation: () => Promise<void>): Promise<void> {
    await this.#core.load();
    if (!this.#core.owned(owner, leaseId)) throw leaseError(NO_SUCH_LEASE.code);
    const answer = await this.#core.serial(leaseId, async (found) => {
      // An earlier one that could not be settled would lose its way back.
      const record = found.sessionCheckpoint ? await this.settle(found) : found;
      const { originRoot, journalFile, snapshot, publication = null } = input;
      const checkpoint = { originRoot, journalFile, generationRoot: snapshot.layout.root, publication };
      // What was scanned is not what the copy holds from here on.
      const isScanned = record.mode === 'isolated' && record.state === 'awaiting-review';
      const begun = await this.#core.write(record, { sessionCheckpoint: checkpoint, ...(isScanned && UNSCANNED) });
      try {
        await mutation();
      } finally {
        const now = this.#core.get(leaseId) ?? begun;
        // The mutation settles its own failures. Where even that failed, the next start tries again.
        if (!(await readApplyJournal(journalFile))) await this.#core.write(now, { sessionCheckpoint: null });
      }
      return leaseSuccess(null);
    });
    if (!answer.ok) throw leaseError(answer.code);
  }

  /** Keeps the files where the ledger has the change, and else puts them back. Fails when neither can be done exactly. */
  async settle(record: LeaseRecord): Promise<LeaseRecord> {
    const { sessionCheckpoint: checkpoint } = record;
    if (!checkpoint) return record;
    const { originRoot, journalFile, generationRoot } = checkpoint;
    const layout = generationLayout(path.dirname(generationRoot), path.basename(generationRoot));
    await settleSessionApply({ originRoot, journalFile, snapshot: { layout } }, this.#outcomeOf);
    return await this.#core.write(record, { sessionCheckpoint: null });
  }
}
