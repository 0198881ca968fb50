/** What a stopped apply left, judged from the disk alone, and the ways on that can be gone exactly. */
import { type BigIntStats, lstatSync, rmdirSync } from 'node:fs';
import { unlink } from 'node:fs/promises';
import path from 'node:path';
import { syncDirectory } from '../../../filesystem/durable/atomic-write.ts';
import { isNotFound } from '../../../filesystem/file-errors.ts';
import { isSameObject } from '../../../filesystem/reads/file-status.ts';
import type { WorkspaceSnapshot } from '../snapshot/contract.ts';
import { JournaledRun } from './apply.ts';
import {
  type ApplyClassification,
  type ApplyJournal,
  type ApplyOperation,
  type RecoveryAction,
  refuseApply,
  refuseConflict,
} from './contract.ts';
import { LEGACY_JOURNAL_FORMAT, readApplyJournal, writeApplyJournal } from './journal-file.ts';
import { NAMED_FILES } from './limits.ts';
import { foldersOf, runOperation } from './operations.ts';
import type { ApplyPublication } from './publication.ts';
import { isSameParent, matchesImage, originTarget, parentOf, presentImage } from './targets.ts';
import { isApplyTemporaryName } from './temporary-names.ts';

interface Place {
  /** Null where the way there is blocked, or not made yet. */
  readonly target: string | null;
  /** The directory is the one that the journal pinned, if it did. */
  readonly isTrusted: boolean;
}

async function placeOf(root: string, { path: name, parent: pinned, isParentMade }: ApplyOperation): Promise<Place> {
  try {
    const target = await originTarget(root, name, false);
    const parent = parentOf(target);
    const isTrusted = parent !== null && (!pinned || isParentMade === true || isSameParent(parent, pinned));
    return { target, isTrusted };
  } catch {
    // A directory that an apply makes or removes may be gone.
    return { target: null, isTrusted: !pinned || isParentMade === true };
  }
}

function temporariesOf({ path: name, temporary }: ApplyOperation, target: string | null): string[] {
  if (target === null) return [];
  return [temporary?.forward, temporary?.rollback]
    .filter((temporaryName) => isApplyTemporaryName(temporaryName, name))
    .map((temporaryName) => path.join(path.dirname(target), temporaryName));
}

const statusOf = (file: string): BigIntStats | undefined => lstatSync(file, { bigint: true, throwIfNoEntry: false });

export async function classifyApplyJournal(originRoot: string, journal: ApplyJournal): Promise<ApplyClassification> {
  const { format, state, operations } = journal;
  let isUncertain = format === LEGACY_JOURNAL_FORMAT;
  const statuses: ApplyClassification['statuses'][number][] = [];
  const changing = new Set(operations.map(({ path: name }) => name));
  for (const operation of operations) {
    const { target, isTrusted } = await placeOf(originRoot, operation);
    const observed = isTrusted ? await presentImage(originRoot, operation.path, changing) : 'other';
    if (operation.parent) {
      isUncertain ||= !isTrusted || temporariesOf(operation, target).some((file) => statusOf(file) !== undefined);
    }
    if (matchesImage(observed, operation.after)) statuses.push('done');
    else statuses.push(matchesImage(observed, operation.before) ? 'pending' : 'conflict');
  }
  const allowed = state === 'publishing' || isUncertain ? [] : allowedActions(journal, statuses);
  return Object.freeze({ statuses: Object.freeze(statuses), allowed: Object.freeze(allowed) });
}

/** What an apply may still do, and what it has done. Whatever somebody else has changed since stays as it is. */
function ownSteps({ operations }: Pick<ApplyJournal, 'operations'>, statuses: ApplyClassification['statuses']) {
  const done = operations.filter(({ parent, index }) => statuses[index] === 'done' && parent);
  const last = done.at(-1)?.index ?? -1;
  const changed = new Set(operations.flatMap(({ path: name, index }) => (statuses[index] === 'conflict' ? name : [])));
  const isOpen = ({ path: name, index }: ApplyOperation): boolean =>
    // The steps go in order, so somebody has put back what is before one that is done.
    statuses[index] === 'pending' && index > last && !foldersOf(name).some((folder) => changed.has(folder));
  return { done, open: operations.filter(isOpen) };
}

/** Names the files that are not as the apply left or found them. It leaves them alone, whichever way it goes on. */
export function recoveryDetail(journal: ApplyJournal, { statuses }: ApplyClassification, reason: string): string {
  const { open } = ownSteps(journal, statuses);
  const kept = journal.operations.filter((step) => statuses[step.index] !== 'done' && !open.includes(step));
  if (kept.length === 0) return reason;
  const names = kept.slice(0, NAMED_FILES).map(({ path: name }) => name);
  const more = kept.length > names.length ? ` and ${kept.length - names.length} more` : '';
  return `somebody else has changed ${names.join(', ')}${more}, which will stay as it is`;
}

function allowedActions(journal: ApplyJournal, statuses: ApplyClassification['statuses']): RecoveryAction[] {
  if (statuses.some((status) => status !== 'done')) return ['continue-apply', 'rollback-apply', 'discard'];
  const isUnfinished = journal.state === 'intent' || journal.state === 'applying';
  const { done } = ownSteps(journal, statuses);
  return isUnfinished && done.length > 0 ? ['finish-cleanup', 'rollback-apply'] : ['finish-cleanup'];
}

async function recoverableJournal(
  originRoot: string,
  journalFile: string,
  action: RecoveryAction,
  what: string,
): Promise<{ readonly journal: ApplyJournal; readonly statuses: ApplyClassification['statuses'] }> {
  const journal = await readApplyJournal(journalFile);
  if (!journal) refuseApply('workspace_apply_failed', `there is no apply journal to ${what}`);
  await sweepApplyTemporaries(originRoot, journal);
  const { statuses, allowed } = await classifyApplyJournal(originRoot, journal);
  const done = what === 'continue' ? 'continued' : 'rolled back';
  if (!allowed.includes(action)) refuseConflict(`the apply cannot be ${done} exactly`);
  return { journal, statuses };
}

/** Does what is not done yet. It commits no publication. */
export async function continueApply(
  originRoot: string,
  snapshot: WorkspaceSnapshot,
  journalFile: string,
): Promise<ApplyJournal> {
  const { journal, statuses } = await recoverableJournal(originRoot, journalFile, 'continue-apply', 'continue');
  const run = new JournaledRun(originRoot, snapshot, journalFile, journal);
  await run.forward(ownSteps(journal, statuses).open.map(({ index }) => index));
  return await run.write({ state: 'applied' });
}

/** Undoes what is done. Directories made for new files stay. */
export async function rollbackApply(
  originRoot: string,
  snapshot: Pick<WorkspaceSnapshot, 'layout'>,
  journalFile: string,
): Promise<ApplyJournal> {
  const { journal, statuses } = await recoverableJournal(originRoot, journalFile, 'rollback-apply', 'roll back');
  for (const operation of ownSteps(journal, statuses).done.toReversed()) {
    await runOperation(originRoot, snapshot, operation, false);
  }
  return await writeApplyJournal(journalFile, { ...journal, completed: 0, state: 'rolled-back' });
}

/** Settles an apply that stopped while its ledger changes were committed, by what the ledger says of them. */
export async function resolveApplyPublication(
  journalFile: string,
  receipt: ApplyPublication,
  outcome: 'committed' | 'unchanged' | 'conflict',
): Promise<ApplyJournal> {
  const journal = await readApplyJournal(journalFile);
  const isSame = JSON.stringify(journal?.publication) === JSON.stringify(receipt);
  if (journal?.state !== 'publishing' || outcome === 'conflict' || !isSame) {
    return refuseApply('workspace_apply_failed', 'the metadata publication is unresolved');
  }
  return await writeApplyJournal(journalFile, { ...journal, state: outcome === 'committed' ? 'applied' : 'applying' });
}

/** Removes what a stopped step left beside its target, and answers how much that was. */
export async function sweepApplyTemporaries(originRoot: string, journal: ApplyJournal): Promise<number> {
  let removed = 0;
  for (const operation of journal.operations) {
    if (!operation.parent) continue;
    const { target, isTrusted } = await placeOf(originRoot, operation);
    if (!isTrusted || target === null) continue;
    for (const file of temporariesOf(operation, target)) {
      const status = statusOf(file);
      const mayBeLink = operation.before?.link === true || operation.after?.link === true;
      if (!status?.isFile() && !(mayBeLink && status?.isSymbolicLink())) continue;
      // A new file gets its name as a second one, and a moment later loses the first.
      const published = statusOf(target);
      const isPublished = status.nlink === 2n && published !== undefined && isSameObject(status, published);
      if (status.nlink !== 1n && !isPublished) continue;
      await unlink(file);
      removed += 1;
    }
  }
  return removed;
}

/** Throws why the journal is still needed. */
export async function assertApplyJournalClean(originRoot: string, journal: ApplyJournal): Promise<void> {
  if (journal.format === LEGACY_JOURNAL_FORMAT) refuseConflict('a legacy apply journal has no parent receipt');
  for (const operation of journal.operations) {
    const { path: name, temporary, parent } = operation;
    if (!temporary || !parent) continue;
    const { target, isTrusted } = await placeOf(originRoot, operation);
    if (!isTrusted) refuseConflict(`restore the original parent of ${name} to recover its apply journal`);
    if (temporariesOf(operation, target).some((file) => statusOf(file) !== undefined)) {
      refuseConflict(`${name} still has an apply temporary`);
    }
    if (!operation.isParentMade && !isSameParent(parentOf(target!), parent))
      refuseConflict(`the parent of ${name} moved during recovery`);
  }
}

/** Removes the journal of a finished apply. Without one there is nothing to do. */
export async function retireApplyJournal(originRoot: string, journalFile: string): Promise<void> {
  const journal = await readApplyJournal(journalFile);
  if (!journal) return;
  if (journal.format !== LEGACY_JOURNAL_FORMAT) await sweepApplyTemporaries(originRoot, journal);
  await assertApplyJournalClean(originRoot, journal);
  try {
    await unlink(journalFile);
  } catch (error) {
    if (!isNotFound(error)) throw error;
  }
  await syncDirectory(path.dirname(journalFile));
  removeEmptied(originRoot, journal);
}

/** Folders from which the apply took the last file go with it, as they do with Git. */
function removeEmptied(originRoot: string, { operations }: ApplyJournal): void {
  for (const { path: name, before, after } of operations) {
    if (before !== null && after !== null) continue;
    try {
      for (const folder of foldersOf(name)) rmdirSync(path.join(originRoot, folder));
    } catch {
      // It has something else, or is gone.
    }
  }
}
