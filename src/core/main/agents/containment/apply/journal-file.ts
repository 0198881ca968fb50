/*
 * Loads and stores the journal of an apply as JSON. What is read counts as a journal only after
 * its format, state, publication and steps have passed the checks below; anything else is refused.
 * Writing runs no such checks and stamps the current format.
 */
import { readFile } from 'node:fs/promises';
import { portablePathIssue } from '#contracts/shared/files/portable-path.ts';
import { isRecord, isWholeNumber } from '#contracts/shared/records/members.ts';
import { atomicWriteTextFile } from '../../../filesystem/durable/atomic-write.ts';
import { isNotFound } from '../../../filesystem/file-errors.ts';
import { type ApplyJournal, type ApplyState, refuseApply } from './contract.ts';
import { validateApplyPublication } from './publication.ts';
import { isApplyTemporaryName } from './temporary-names.ts';

export const APPLY_JOURNAL_FORMAT = 'agent-apply-journal@3';
/** Written before publications. */
const PREVIOUS_FORMAT = 'agent-apply-journal@2';
/** Without receipts of the directories, so nothing can be proven from it. */
export const LEGACY_JOURNAL_FORMAT = 'agent-apply-journal@1';

const FORMATS: readonly unknown[] = [APPLY_JOURNAL_FORMAT, PREVIOUS_FORMAT, LEGACY_JOURNAL_FORMAT];
const STATES: Readonly<Record<ApplyState, true>> = {
  intent: true,
  applying: true,
  publishing: true,
  applied: true,
  'rolled-back': true,
};

/** Null when there is none. */
export async function readApplyJournal(file: string): Promise<ApplyJournal | null> {
  let text: string;
  try {
    text = await readFile(file, 'utf8');
  } catch (error) {
    // Callers such as `retireApplyJournal` take null for nothing to do, so any other read error
    // must surface.
    if (isNotFound(error)) return null;
    throw error;
  }
  let journal: unknown;
  try {
    journal = JSON.parse(text);
  } catch {
    // Null fails the check below, so broken JSON is refused like a journal of the wrong shape.
    journal = null;
  }
  return isApplyJournal(journal)
    ? journal
    : refuseApply('workspace_apply_failed', 'the durable apply journal is invalid');
}

/** Once it resolves, a crash leaves this journal or a later one. */
export async function writeApplyJournal(file: string, changed: ApplyJournal): Promise<ApplyJournal> {
  // The format comes last to override the one spread in: an older journal moves to the current
  // format when rewritten.
  const journal = { ...changed, format: APPLY_JOURNAL_FORMAT };
  await atomicWriteTextFile(file, JSON.stringify(journal), { mode: 0o600 });
  return journal;
}

function isApplyJournal(value: unknown): value is ApplyJournal {
  if (!isRecord(value) || !FORMATS.includes(value['format'])) return false;
  const { format, state, publication, operations, completed } = value;
  // An inherited name such as `toString` is no state.
  if (typeof state !== 'string' || !Object.hasOwn(STATES, state)) return false;
  const isPublishable = format === APPLY_JOURNAL_FORMAT && validateApplyPublication(publication);
  // A publication in an older format, or a malformed one, invalidates the whole journal.
  if (publication !== undefined && !isPublishable) return false;
  if (state === 'publishing' && !isPublishable) return false;
  return Array.isArray(operations) && isWholeNumber(completed, 0, operations.length) && operations.every(isOperation);
}

function isOperation(value: unknown, position: number): boolean {
  // Recovery looks up `statuses[index]`, so the third step must carry index 2.
  if (!isRecord(value) || value['index'] !== position) return false;
  const { path, parent, temporary } = value;
  if (typeof path !== 'string' || portablePathIssue(path) !== null) return false;
  // Decimal strings, as JSON numbers lose precision above 2^53 when parsed.
  if (parent !== undefined && !(isRecord(parent) && isDecimal(parent['dev']) && isDecimal(parent['ino']))) return false;
  // Recovery deletes files by these names, so both must fit the step's path.
  return (
    temporary === undefined ||
    (isRecord(temporary) &&
      isApplyTemporaryName(temporary['forward'], path) &&
      isApplyTemporaryName(temporary['rollback'], path))
  );
}

function isDecimal(value: unknown): boolean {
  return typeof value === 'string' && /^\d+$/.test(value);
}
