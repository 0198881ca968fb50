/** What the agents' work on one task, or on all tasks of a thing, took and came to. */
import type { TaskLedgerRecord } from '#contracts/shared/ai-tasks/ledger/records.ts';
import {
  AI_EXECUTION_METRICS_SCHEMA_VERSION,
  validateExecutionCost,
  validateExecutionMetricSummary,
  type ExecutionCost,
  type ExecutionMeasurement,
  type ExecutionMetricSummary,
} from '#contracts/shared/ai-tasks/metrics.ts';
import { executionAssociationKey, isExecutionAssociation } from '#contracts/shared/ai-tasks/values.ts';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { costSummary } from './costs.ts';
import {
  changeSummary,
  durationSummary,
  interactionSummary,
  tokenSummary,
  type MeteredAttempt,
  type MeteredChangeSet,
} from './parts.ts';

/**
 * What a scope needs of a task to pick it. `associations` is of unknown shape, so an entry's key
 * is read only after isExecutionAssociation has accepted the entry.
 */
export interface MeteredTask {
  readonly id: string;
  readonly kind: string;
  readonly lineage: { readonly rootTaskId: string };
  readonly associations: readonly unknown[];
}

export interface ExecutionMetricsInput {
  /** "task", "attempt" or "process"; any other kind names an association of tasks by its key. */
  readonly scope: ExecutionMetricSummary['scope'];
  readonly tasks: readonly MeteredTask[];
  readonly attempts: readonly MeteredAttempt[];
  readonly measurements?: readonly ExecutionMeasurement[];
  readonly changeSets?: readonly MeteredChangeSet[];
  /**
   * Unchecked values: one that fails validation is dropped without a reason code, so it does not
   * lower the coverage by itself.
   */
  readonly costs?: readonly { readonly taskId: string; readonly value: unknown }[];
  /**
   * Order matters here and in `deliveries`: the last entry of a counted task decides.
   */
  readonly verifications?: readonly { readonly taskId: string; readonly summary: { readonly outcome: string } }[];
  readonly deliveries?: readonly { readonly taskId: string; readonly status: string }[];
  /** The host could see what the agent asked the person. */
  readonly interactionObserved: boolean;
  /** Something is known to be missing. */
  readonly degraded: boolean;
  /**
   * Shown as 0 unless it is a safe integer of at least 0.
   */
  readonly revision: number;
  /**
   * Also the end of every attempt that still runs, so a text that tells no time makes the
   * aggregation throw as soon as one attempt has a readable start.
   */
  readonly now: string;
}

/**
 * An attempt stands for the task that owns it, so its scope leads to that task's id, and the other
 * attempts of the task are counted with it.
 */
function taskIdsForScope({ scope, tasks, attempts }: ExecutionMetricsInput): string[] {
  const attempt = scope.kind === 'attempt' ? attempts.find(({ id }) => id === scope.id) : undefined;
  const isCounted = (task: MeteredTask): boolean => {
    if (scope.kind === 'task') return task.id === scope.id;
    // An attempt that is not in the list leaves undefined here, which equals no task id: the scope
    // stays empty and the summary becomes null.
    if (scope.kind === 'attempt') return task.id === attempt?.taskId;
    if (scope.kind === 'process') return task.lineage.rootTaskId === scope.id;
    // Only the key is compared; the scope's own kind plays no part. An entry that is no
    // association is passed over.
    return task.associations.some(
      (association) => isExecutionAssociation(association) && executionAssociationKey(association) === scope.id,
    );
  };
  return tasks.filter(isCounted).map(({ id }) => id);
}

/**
 * The words that a summary may carry. Any other outcome or status, or none at all, ends up as
 * 'unavailable'.
 */
const OUTCOMES = ['passed', 'failed', 'blocked', 'cancelled', 'skipped'] as const;
const DELIVERIES = ['succeeded', 'failed', 'conflict', 'cancelled'] as const;

/** Null when the scope names no task. */
export function aggregateExecutionMetrics(input: ExecutionMetricsInput): ExecutionMetricSummary | null {
  // Everything else in the input is narrowed by these ids, so a caller may pass the records of
  // other tasks as well.
  const ids = new Set(taskIdsForScope(input));
  if (ids.size === 0) return null;
  const isCounted = ({ taskId }: { readonly taskId: string }): boolean => ids.has(taskId);
  const { now, revision, changeSets = [], verifications = [], deliveries = [] } = input;
  const attempts = input.attempts.filter(isCounted);
  const attemptIds = new Set(attempts.map(({ id }) => id));
  // A measurement without an attempt belongs to the task as a whole and counts. One that names an
  // attempt counts only if that attempt was given too.
  const measurements = (input.measurements ?? []).filter(
    (measurement) =>
      isCounted(measurement) && (measurement.attemptId === null || attemptIds.has(measurement.attemptId)),
  );
  // changeSummary does not look at `final` in what it is given, so drafts have to be left out
  // here.
  const finalSets = changeSets.filter((set) => isCounted(set) && set.final);
  const given = (input.costs ?? []).filter(isCounted).map(({ value }) => value);
  const outcome = verifications.findLast(isCounted)?.summary.outcome;
  const status = deliveries.findLast(isCounted)?.status;

  const parts = {
    duration: durationSummary(attempts, measurements, now),
    changes: changeSummary(finalSets, measurements),
    tokens: tokenSummary(measurements),
    costs: costSummary(measurements, given.filter(validateExecutionCost)),
    interactions: interactionSummary(measurements, input.interactionObserved),
  };
  const summary: ExecutionMetricSummary = {
    schemaVersion: AI_EXECUTION_METRICS_SCHEMA_VERSION,
    scope: { ...input.scope },
    revision: Number.isSafeInteger(revision) && revision >= 0 ? revision : 0,
    computedAt: now,
    coverage: input.degraded ? 'degraded' : coverageFor(parts),
    includedTaskIds: [...ids].sort(),
    includedAttemptIds: [...attemptIds].sort(),
    ...parts,
    attempts: { total: attempts.length, retries: Math.max(0, attempts.length - 1) },
    verification: OUTCOMES.find((known) => known === outcome) ?? 'unavailable',
    delivery: DELIVERIES.find((known) => known === status) ?? 'unavailable',
  };
  // Parts may share a cost with what was measured, so the copy also makes them a tree of their own.
  const copy: ExecutionMetricSummary = structuredClone(summary);
  // The copy is checked before it is frozen and handed out, so callers get either a valid summary
  // or an error.
  if (!validateExecutionMetricSummary(copy)) throw new Error('execution metric summary is invalid');
  return freezeTree(copy);
}

type Parts = Pick<ExecutionMetricSummary, 'duration' | 'changes' | 'tokens' | 'costs' | 'interactions'>;

/** A figure that was too large to keep makes the whole worse than one that nobody observed. */
function coverageFor({ duration, changes, tokens, costs, interactions }: Parts): ExecutionMetricSummary['coverage'] {
  const { added, changed, deleted, files } = changes;
  // An empty list of costs adds no figure, so a task without any cost can still be 'complete'.
  const figures: readonly Pick<ExecutionCost, 'status' | 'reasonCode'>[] = [
    ...Object.values(duration),
    ...Object.values(tokens),
    ...Object.values(interactions),
    added,
    changed,
    deleted,
    files,
    ...costs,
  ];
  // The end of the reason code decides: 'token_metric_overflow' and 'cost_group_limit' give
  // 'degraded', while 'cache_read_tokens_unavailable' gives 'partial'. A new code for a figure
  // that grew too large has to keep one of these two endings.
  const reasons = figures.flatMap(({ status, reasonCode }) => (status === 'unavailable' ? [reasonCode ?? ''] : []));
  if (reasons.some((reason) => reason.endsWith('overflow') || reason.endsWith('_limit'))) return 'degraded';
  return reasons.length === 0 ? 'complete' : 'partial';
}

type MeteredRecord = Pick<TaskLedgerRecord, 'task' | 'attempts' | 'measurements' | 'deliveries' | 'metricRevision'> & {
  readonly verifications: readonly { readonly taskId: string; readonly summary: { readonly outcome: string } }[];
};

/** The two members by which a ledger's entry keeps its summary. */
export function projectTaskMetricSummary(
  entry: MeteredRecord,
  observedAt: string,
  { degraded = false }: { readonly degraded?: boolean } = {},
): Pick<TaskLedgerRecord, 'metricRevision' | 'metricSummary'> {
  const { task, attempts, measurements, verifications, deliveries } = entry;
  // Goes up by one with each projection, even if no figure has changed, and the summary carries
  // the same number as the entry.
  const metricRevision = entry.metricRevision + 1;
  // The scope is the id of the only task passed in, so the summary is not null here. For a
  // 'native-session' the counts of questions are unavailable rather than 0.
  const metricSummary = aggregateExecutionMetrics({
    scope: { kind: 'task', id: task.id },
    tasks: [task],
    attempts,
    measurements,
    verifications,
    deliveries,
    interactionObserved: task.kind !== 'native-session',
    degraded,
    revision: metricRevision,
    now: observedAt,
  });
  return { metricRevision, metricSummary };
}
