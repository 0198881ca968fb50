/** An agent's task as its ledger keeps it. The window's own tasks of plugins are another record. */
import { nullable, oneOf, optional, shape, text, textLike, wholeNumber, type Tested } from '../../records/shapes.ts';
import { validateAgentActionTaskBinding, validateAgentActionTaskFacet } from '../actions.ts';
import {
  isAgentTaskId,
  isAgentToken,
  isAgentWord,
  isAiTimestamp,
  isNullableToken,
  isShortText,
  validateExecutionAssociations,
} from '../values.ts';

export const LEDGER_TASK_STATES = Object.freeze([
  'created',
  'queued',
  'running',
  'waiting_permission',
  'waiting_input',
  'interrupted',
  'recoverable',
  'review_required',
  'ready_to_apply',
  'applying',
  'completed',
  'failed',
  'cancelled',
  'abandoned',
] as const);
export type LedgerTaskState = (typeof LEDGER_TASK_STATES)[number];
export const isLedgerTaskState = oneOf(...LEDGER_TASK_STATES);

/** Nothing more happens to such a task; its data is kept for the person to read. */
export const TASK_LEDGER_RETENTION_STATES: readonly LedgerTaskState[] = Object.freeze([
  'completed',
  'failed',
  'cancelled',
  'abandoned',
]);

/** A plugin may have kinds of its own beside those. */
export const isAgentTaskKind = textLike(/^[a-z][a-z0-9._-]*$/, 64);

/** Everything but the members that came later, so that older ledgers can be checked by the same rules. */
export const LEDGER_TASK_MEMBERS = Object.freeze({
  id: isAgentTaskId,
  ownerPlugin: isAgentToken,
  kind: isAgentTaskKind,
  state: isLedgerTaskState,
  /** Each new start of the task's work has the next one. */
  generation: wholeNumber(1),
  revision: wholeNumber(),
  workspaceId: text(1, 1024),
  goalRef: shape({ kind: isAgentWord, id: isShortText }),
  lineage: shape({ rootTaskId: isAgentTaskId, parentTaskId: nullable(isAgentTaskId) }),
  createdAt: isAiTimestamp,
  updatedAt: isAiTimestamp,
  action: optional(nullable(validateAgentActionTaskFacet)),
});

export const isLedgerTaskPresentation = shape({
  title: nullable(isShortText),
  /** Who gave the title. */
  source: nullable(isAgentWord),
  updatedAt: isAiTimestamp,
});

export const isLedgerTaskOrigin = nullable(
  shape({ kind: isAgentWord, principalId: isNullableToken, entrypoint: isAgentWord }),
);

const isTask = shape({
  ...LEDGER_TASK_MEMBERS,
  presentation: isLedgerTaskPresentation,
  origin: isLedgerTaskOrigin,
  associations: validateExecutionAssociations,
});
export type LedgerTask = Tested<typeof isTask>;

export function isLedgerTask(value: unknown): value is LedgerTask {
  return isTask(value) && validateAgentActionTaskBinding(value);
}

/** What the crash of an instance left of a task, and whether it can go on. */
export const isTaskRecovery = shape({
  status: oneOf('none', 'interrupted', 'recoverable', 'recovered'),
  reason: isNullableToken,
  observedAt: nullable(isAiTimestamp),
});
