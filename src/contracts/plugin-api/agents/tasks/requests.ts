/** What a plugin sends to list its tasks and to claim filed context. Commands are with the automation leases. */
import { isAgentTaskKind } from '../../../shared/ai-tasks/ledger/tasks.ts';
import { oneOf, optional, shape, text, wholeNumber, type Tested } from '../../../shared/records/shapes.ts';
import { isIdentifier } from '../../workers/argument-primitives/primitives.ts';
import { AGENT_TASK_STATES } from './journal.ts';

export { isAgentTaskKind };
export const isAgentTaskIdempotencyKey = isIdentifier;

/** Of one window. */
export const AGENT_TASK_LIMITS = Object.freeze({
  listPageSize: 50,
  contextEntriesPerTask: 64,
  maxTasks: 256,
  /** Filed context that no plugin has claimed yet. */
  ingressPerWindow: 32,
});
const LIMITS = AGENT_TASK_LIMITS;

export const isAgentTaskListFilter = shape({
  state: optional(oneOf(...AGENT_TASK_STATES)),
  kind: optional(isAgentTaskKind),
  /** As the page before answered it. */
  cursor: optional(text(1, 256)),
  limit: optional(wholeNumber(1, LIMITS.listPageSize)),
});
export type AgentTaskListFilter = Tested<typeof isAgentTaskListFilter>;

export const isAgentTaskContextPayload = shape({
  schemaVersion: oneOf(1),
  /** The id under which the context was filed. */
  ingress: text(1, 64),
  /** How many items of it the plugin has taken. */
  staged: wholeNumber(0, LIMITS.contextEntriesPerTask),
  idempotencyKey: optional(isAgentTaskIdempotencyKey),
});
export type AgentTaskContextPayload = Tested<typeof isAgentTaskContextPayload>;
