/** What becomes of a contained attempt once its apply ran, or was found cut short. */
import type { ApplyClassification } from './contract.ts';
import { readApplyJournal } from './journal-file.ts';
import { classifyApplyJournal, retireApplyJournal, sweepApplyTemporaries } from './recovery.ts';

/** What the settlement reads and writes of an attempt's record. */
export interface AppliedAttempt {
  readonly state: string;
  readonly originRoot: string;
  readonly recovery: ApplyClassification | null;
  readonly outcome: { readonly code: string; readonly detail: string } | null;
  readonly applyKey: string | null;
}

/** Writes the record durably and answers what was written. */
type Persist<Attempt> = (next: Attempt) => Promise<Attempt>;
/** Gives up what the attempt still holds. */
type Release<Attempt> = (record: Attempt) => unknown;

/** Settles a finished apply. `error` tells why the person still has to do something. */
export async function finishContainedApply<Attempt extends AppliedAttempt>(
  record: Attempt,
  journalFile: string,
  persist: Persist<Attempt>,
  release: Release<Attempt>,
): Promise<{ readonly record: Attempt; readonly error: string | null }> {
  const applied = await persist({ ...record, state: 'applied', recovery: null, outcome: null });
  try {
    await retireApplyJournal(applied.originRoot, journalFile);
  } catch (error) {
    const detail = (error as Error).message;
    const journal = await readApplyJournal(journalFile);
    const recovery = journal && (await classifyApplyJournal(applied.originRoot, journal));
    const outcome = { code: 'workspace_apply_recovery_required', detail };
    return { record: await persist({ ...applied, state: 'recovery-required', recovery, outcome }), error: detail };
  }
  try {
    await release(applied);
  } catch {
    // The apply is done, and the next start finds what is left.
  }
  return { record: applied, error: null };
}

/** Settles what the host finds of an apply at its start. Answers the same record when nothing changed. */
export async function recoverContainedApply<Attempt extends AppliedAttempt>(
  record: Attempt,
  journalFile: string,
  persist: Persist<Attempt>,
  release: Release<Attempt>,
): Promise<Attempt> {
  const finish = async (): Promise<Attempt> =>
    (await finishContainedApply(record, journalFile, persist, release)).record;
  if (record.state === 'applied') return await finish();
  const journal = await readApplyJournal(journalFile);
  if (!journal) {
    // It never got as far as the project.
    return record.state === 'applying'
      ? await persist({ ...record, state: 'awaiting-review', applyKey: null })
      : record;
  }
  await sweepApplyTemporaries(record.originRoot, journal);
  const recovery = await classifyApplyJournal(record.originRoot, journal);
  if (recovery.allowed.includes('finish-cleanup')) return await finish();
  const isKnown = JSON.stringify(record.recovery) === JSON.stringify(recovery);
  if (record.state === 'recovery-required' && isKnown) return record;
  return await persist({ ...record, state: 'recovery-required', recovery });
}
