/** One task's entry in its ledger, and the ledger as a whole. How the text is read and upgraded is the host's matter. */
import { distinct, having, listOf, nullable, shape, wholeNumber, type Tested } from '../../records/shapes.ts';
import { validateTaskContentIndex, type TaskContentRow } from '../content.ts';
import { isContextManifest } from '../contexts.ts';
import { validateExecutionMeasurement, validateExecutionMetricSummary } from '../metrics.ts';
import {
  AGENT_ACTION_LEDGER_REPORT_LIMIT,
  isAgentActionLedgerState,
  validateAgentActionLedgerBinding,
  validateAgentActionReport,
  validateAgentActionReportCollection,
} from '../reports.ts';
import {
  legacyVerificationReportShape,
  validateDeliveryRecord,
  validateEffectRecord,
  validateRunAttempt,
  validateVerificationReport,
  type LegacyVerificationReport,
  type VerificationReport,
} from './attempts.ts';
import { validateAgentTaskEvent } from './events.ts';
import { TASK_LEDGER_LIMITS as LIMITS } from './limits.ts';
import { areAgentReviews } from './reviews.ts';
import { isFinalSessionState, validateAgentSessionRecord } from './sessions.ts';
import { isLedgerTask, isTaskRecovery } from './tasks.ts';
import type { AgentWorkstream, CommitAttribution } from './workstreams.ts';

export const TASK_LEDGER_SCHEMA_VERSION = 8;

const { maxArrayItems } = LIMITS.graph;
const isAnyVerification = (value: unknown): value is VerificationReport | LegacyVerificationReport =>
  validateVerificationReport(value) || legacyVerificationReportShape(value);
const byId = ({ id }: { readonly id: string }): string => id;

/**
 * The members of an entry with their checks. Older ledgers lack the later ones, which their upgrade adds, so a check of
 * an older entry is made from these.
 */
export const TASK_LEDGER_RECORD_MEMBERS = Object.freeze({
  task: isLedgerTask,
  events: listOf(validateAgentTaskEvent, 0, maxArrayItems),
  attempts: distinct(listOf(validateRunAttempt, 0, maxArrayItems), byId),
  contexts: listOf(isContextManifest, 0, LIMITS.contextsPerTask),
  effects: distinct(listOf(validateEffectRecord, 0, maxArrayItems), byId),
  verifications: listOf(isAnyVerification, 0, maxArrayItems),
  deliveries: distinct(listOf(validateDeliveryRecord, 0, maxArrayItems), byId),
  recovery: isTaskRecovery,
  measurements: listOf(validateExecutionMeasurement, 0, maxArrayItems),
  metricSummary: nullable(validateExecutionMetricSummary),
  metricRevision: wholeNumber(),
  actionState: nullable(isAgentActionLedgerState),
  actionReports: listOf(validateAgentActionReport, 0, AGENT_ACTION_LEDGER_REPORT_LIMIT),
  content: validateTaskContentIndex,
  session: nullable(validateAgentSessionRecord),
  reviews: areAgentReviews,
});

const hasEntryForm = shape(TASK_LEDGER_RECORD_MEMBERS);
export type TaskLedgerRecord = Tested<typeof hasEntryForm>;

type ContentReference = Pick<TaskContentRow, 'blobId' | 'digest'>;

/** Whether an entry's reviews and session belong to its task and attempts, and name content that the task keeps. */
export function validateEntry(entry: Pick<TaskLedgerRecord, 'task' | 'attempts' | 'content' | 'reviews' | 'session'>) {
  const { task, session } = entry;
  const attempts = new Set(entry.attempts.map(byId));
  const kept = new Set(entry.content.map(referenceKey));
  const isKept = (reference: ContentReference): boolean => kept.has(referenceKey(reference));
  const areReviewsOwn = entry.reviews.every(
    ({ taskId, generation, attemptId, changes }) =>
      taskId === task.id &&
      generation <= task.generation &&
      attempts.has(attemptId) &&
      (changes === null || isKept(changes)),
  );
  if (!areReviewsOwn) return false;
  if (session === null) return true;
  const isOfGeneration =
    session.generation === task.generation ||
    (session.generation < task.generation && isFinalSessionState(session.state));
  return (
    session.taskId === task.id && isOfGeneration && attempts.has(session.attemptId) && session.transcript.every(isKept)
  );
}

function referenceKey({ blobId, digest }: ContentReference): string {
  return `${blobId} ${digest}`;
}

/** A current entry with everything in it that must agree. */
export const isTaskLedgerRecord = having(
  hasEntryForm,
  (entry) =>
    validateEntry(entry) &&
    validateAgentActionLedgerBinding(entry.task, entry.actionState) &&
    validateAgentActionReportCollection(entry),
);

/** A whole ledger in its current form. */
export interface TaskLedgerDocument {
  readonly schemaVersion: typeof TASK_LEDGER_SCHEMA_VERSION;
  /** Every change adds one. */
  readonly ledgerRevision: number;
  readonly records: readonly TaskLedgerRecord[];
  readonly workstreams: readonly AgentWorkstream[];
  readonly commitAttributions?: readonly CommitAttribution[];
}
