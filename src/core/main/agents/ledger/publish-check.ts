/** Why the host refuses to store a text as a plugin's task ledger. */
import { TASK_LEDGER_LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';
import { TASK_LEDGER_SCHEMA_VERSION } from '#contracts/shared/ai-tasks/ledger/records.ts';
import { TASK_LEDGER_RETENTION_STATES, type LedgerTaskState } from '#contracts/shared/ai-tasks/ledger/tasks.ts';
import { codeOf, TaskLedgerError, type LedgerRefusalCode } from './errors.ts';
import { ledgerBytes, parseTaskLedger } from './format.ts';
import { TASK_LEDGER_TERMINAL_RESERVE } from './limits.ts';
import { recordBytes } from './sound-records.ts';

/** Into which a task settles. A crash must find room for "interrupted" too. */
export const TASK_LEDGER_SETTLING_STATES: readonly LedgerTaskState[] = Object.freeze([
  ...TASK_LEDGER_RETENTION_STATES,
  'interrupted',
]);

/** A task that may still settle has room kept for it. */
export function holdsTerminalReserve(state: LedgerTaskState): boolean {
  return !TASK_LEDGER_RETENTION_STATES.includes(state);
}

export interface MeasuredRecord {
  readonly state: LedgerTaskState;
  readonly bytes: number;
}

/**
 * Near the ledger's ceiling a change may only settle tasks: otherwise running work could no longer record how it ended.
 * `previous` has the sizes in the document that is replaced.
 */
export function taskLedgerTerminalReserveIssue(
  previous: ReadonlyMap<string, MeasuredRecord> | null,
  next: readonly (MeasuredRecord & { readonly taskId: string })[],
  nextBytes: number,
): 'ledger_byte_limit_exceeded' | null {
  const { perTaskBytes } = TASK_LEDGER_TERMINAL_RESERVE;
  const { fileBytes } = TASK_LEDGER_LIMITS;
  const open = next.filter(({ state }) => holdsTerminalReserve(state)).length;
  if (nextBytes + open * perTaskBytes <= fileBytes) return null;
  const isWithinReserve = next.every(({ taskId, state, bytes }) => {
    const before = previous?.get(taskId);
    if (!before) return false;
    const growth = bytes - before.bytes;
    const settles = state !== before.state && TASK_LEDGER_SETTLING_STATES.includes(state);
    return growth <= 0 || (settles && growth <= perTaskBytes);
  });
  return nextBytes <= fileBytes && isWithinReserve ? null : 'ledger_byte_limit_exceeded';
}

export interface TaskLedgerPublishCheck {
  /** Why a text may not be published; null when it may. */
  issue(text: string): LedgerRefusalCode | null;
  /** Proves the text that is stored already, with which the next publications are compared. */
  prime(text: string): LedgerRefusalCode | null;
}

/** The check of one ledger. It remembers the sizes of the entries that are stored. */
export function createTaskLedgerPublishCheck(): TaskLedgerPublishCheck {
  let stored: ReadonlyMap<string, MeasuredRecord> | null = null;

  function measured(text: string) {
    const { value, storedVersion } = parseTaskLedger(text);
    if (storedVersion !== TASK_LEDGER_SCHEMA_VERSION) {
      throw new TaskLedgerError('ledger_invalid', 'Task ledger schema version is invalid');
    }
    const records = value.records.map((record) => ({
      taskId: record.task.id,
      state: record.task.state,
      bytes: recordBytes(record),
    }));
    return { records, bytes: ledgerBytes(value) };
  }

  return {
    issue(text) {
      try {
        const { records, bytes } = measured(text);
        return taskLedgerTerminalReserveIssue(stored, records, bytes);
      } catch (error) {
        return codeOf(error);
      }
    },
    prime(text) {
      stored = null;
      try {
        stored = new Map(measured(text).records.map(({ taskId, ...record }) => [taskId, record]));
        return null;
      } catch (error) {
        return codeOf(error);
      }
    },
  };
}
