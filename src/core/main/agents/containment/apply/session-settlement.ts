/** Settles an apply that nobody is asked about: the files and the review records of a session must agree again. */
import { unlink } from 'node:fs/promises';
import path from 'node:path';
import { syncDirectory } from '../../../filesystem/durable/atomic-write.ts';
import type { WorkspaceSnapshot } from '../snapshot/contract.ts';
import { WorkspaceApplyError } from './contract.ts';
import { readApplyJournal, writeApplyJournal } from './journal-file.ts';
import { runOperation } from './operations.ts';
import type { ApplyPublication } from './publication.ts';
import {
  classifyApplyJournal,
  resolveApplyPublication,
  retireApplyJournal,
  sweepApplyTemporaries,
} from './recovery.ts';

/** What the ledger says of the change that belongs to an apply. */
export type PublicationOutcomeOf = (receipt: ApplyPublication) => Promise<'committed' | 'unchanged' | 'conflict'>;

interface SessionApply {
  readonly originRoot: string;
  readonly snapshot: Pick<WorkspaceSnapshot, 'layout'>;
  readonly journalFile: string;
}

/** Keeps the files where the ledger has the change, and else puts them back. Without a journal nothing was begun. */
export async function settleSessionApply(apply: SessionApply, outcomeOf: PublicationOutcomeOf): Promise<void> {
  const { originRoot, journalFile } = apply;
  let journal = await readApplyJournal(journalFile);
  if (!journal) return;
  if (journal.state === 'publishing' && journal.publication) {
    journal = await resolveApplyPublication(journalFile, journal.publication, await outcomeOf(journal.publication));
  }
  if (journal.state !== 'applied') await undoOwnSteps(apply);
  try {
    await retireApplyJournal(originRoot, journalFile);
  } catch (error) {
    if (!isConflict(error)) throw error;
    // Somebody moved a folder. Its journal would only stand in the way of all that comes after it.
    await unlink(journalFile);
    await syncDirectory(path.dirname(journalFile));
  }
}

/** What a person has changed since stays as it is. An exact rollback would refuse, and leave the other files too. */
async function undoOwnSteps({ originRoot, snapshot, journalFile }: SessionApply): Promise<void> {
  const journal = await readApplyJournal(journalFile);
  if (!journal) return;
  await sweepApplyTemporaries(originRoot, journal);
  const { statuses } = await classifyApplyJournal(originRoot, journal);
  for (const operation of journal.operations.toReversed()) {
    if (statuses[operation.index] !== 'done' || !operation.parent) continue;
    try {
      await runOperation(originRoot, snapshot, operation, false);
    } catch (error) {
      if (!isConflict(error)) throw error;
    }
  }
  await writeApplyJournal(journalFile, { ...journal, completed: 0, state: 'rolled-back' });
}

function isConflict(error: unknown): boolean {
  return error instanceof WorkspaceApplyError && error.code === 'workspace_apply_conflict';
}
