/** Why a task ledger is refused: in detail within the host, and as one of four codes towards everybody else. */

export type TaskLedgerErrorCode =
  | 'ledger_corrupt'
  | 'ledger_invalid'
  | 'future_schema'
  | 'ledger_migration_failed'
  | 'ledger_oversized'
  | 'ledger_task_limit_exceeded'
  | 'ledger_limit_exceeded'
  | 'ledger_byte_limit_exceeded';

export type LedgerRefusalCode =
  | 'ledger_limit_exceeded'
  | 'ledger_byte_limit_exceeded'
  | 'ledger_future_schema'
  | 'ledger_schema_invalid';

interface TaskLedgerErrorOptions extends ErrorOptions {
  readonly details?: { readonly storedVersion: number };
}

export class TaskLedgerError extends Error {
  override readonly name = 'TaskLedgerError';
  readonly code: TaskLedgerErrorCode;
  readonly details: TaskLedgerErrorOptions['details'];

  constructor(code: TaskLedgerErrorCode, message: string, options: TaskLedgerErrorOptions = {}) {
    super(message, options);
    this.code = code;
    this.details = options.details;
  }
}

const REFUSALS: Readonly<Partial<Record<TaskLedgerErrorCode, LedgerRefusalCode>>> = {
  ledger_limit_exceeded: 'ledger_limit_exceeded',
  ledger_oversized: 'ledger_limit_exceeded',
  ledger_byte_limit_exceeded: 'ledger_byte_limit_exceeded',
  future_schema: 'ledger_future_schema',
};

/** What a failure is called outside the host. */
export function codeOf(failure: unknown): LedgerRefusalCode {
  const code = failure instanceof TaskLedgerError ? REFUSALS[failure.code] : undefined;
  return code ?? 'ledger_schema_invalid';
}
