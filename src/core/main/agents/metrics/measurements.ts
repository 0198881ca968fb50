/** Adds an observation to a task's entry in its ledger, and brings the entry's summary up to date. */
import { TASK_LEDGER_LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';
import type { TaskLedgerRecord } from '#contracts/shared/ai-tasks/ledger/records.ts';
import type { ExecutionMeasurement } from '#contracts/shared/ai-tasks/metrics.ts';
import { projectTaskMetricSummary } from './aggregation.ts';
import { timeOf } from './figures.ts';

const { maxArrayItems } = TASK_LEDGER_LIMITS.graph;

/** Of one task. They tell the owner that figures have changed; the figures themselves stay. */
const MAX_METRIC_EVENTS = 64;

const REVISION_NUMBER = /^\d{1,15}$/;

function revisionNumber(revision: string | null): number | null {
  return revision !== null && REVISION_NUMBER.test(revision) ? Number(revision) : null;
}

type Observation = Pick<ExecutionMeasurement, 'sourceRevision' | 'value' | 'observedAt'>;

/** Whether `next` tells more of its source than `current`. */
export function isNewer(current: Observation, next: Observation): boolean {
  const [before, after] = [revisionNumber(current.sourceRevision), revisionNumber(next.sourceRevision)];
  if (before === null || after === null) {
    return (timeOf(next.observedAt) ?? -Infinity) > (timeOf(current.observedAt) ?? -Infinity);
  }
  if (before !== after) return after > before;
  const { value } = next;
  return Number.isSafeInteger(value) && Number.isSafeInteger(current.value) && value! > current.value!;
}

export interface MeasurementEvent {
  readonly eventId: string;
  readonly correlationId: string | null;
}

/**
 * The entry with the measurement. One that restates another (a running total, or a request that is settled by now)
 * takes its place, and an older one changes nothing: then the very same entry comes back.
 */
export function appendTaskMetricMeasurement(
  entry: TaskLedgerRecord,
  measurement: ExecutionMeasurement,
  { eventId, correlationId }: MeasurementEvent,
): TaskLedgerRecord {
  const held = entry.measurements.findIndex((other) => isRestated(other, measurement));
  const current = entry.measurements[held];
  if (current && measurement.accounting === 'cumulative' && !isNewer(current, measurement)) return entry;
  const isFull = !current && entry.measurements.length >= maxArrayItems;
  const measurements = current
    ? entry.measurements.with(held, measurement)
    : isFull
      ? entry.measurements
      : [...entry.measurements, measurement];
  const { observedAt } = measurement;
  const event = {
    schemaVersion: 1,
    eventId,
    taskId: entry.task.id,
    attemptId: measurement.attemptId,
    generation: measurement.generation,
    type: 'task.metric.recorded',
    observedAt,
    correlationId,
    payload: { taskId: entry.task.id, measurementId: measurement.id },
  } as const;
  const recorded = { ...entry, measurements, events: [...withoutOldMetricEvents(entry.events), event] };
  return { ...recorded, ...projectTaskMetricSummary(recorded, observedAt, { degraded: isFull }) };
}

function isRestated(held: ExecutionMeasurement, next: ExecutionMeasurement): boolean {
  if (held.id === next.id) return true;
  const areTotals = held.accounting === 'cumulative' && next.accounting === 'cumulative';
  return areTotals && held.kind === next.kind && held.sourceId === next.sourceId && held.attemptId === next.attemptId;
}

function withoutOldMetricEvents(events: TaskLedgerRecord['events']): TaskLedgerRecord['events'] {
  const metric = events.filter(({ type }) => type === 'task.metric.recorded');
  if (metric.length < MAX_METRIC_EVENTS) return events;
  const old = new Set(metric.slice(0, metric.length - MAX_METRIC_EVENTS + 1));
  return events.filter((event) => !old.has(event));
}
