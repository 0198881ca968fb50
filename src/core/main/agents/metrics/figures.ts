/** Single figures of a metric summary: there with their sources, or missing with a reason. */
import { inspectAiTaskGraph } from '#contracts/shared/ai-tasks/graph.ts';
import {
  AI_EXECUTION_METRIC_LIMITS,
  validateExecutionMeasurement,
  type ExecutionCost,
  type ExecutionMeasurement,
  type ExecutionMetricValue,
  type MetricUnit,
} from '#contracts/shared/ai-tasks/metrics.ts';

export type FigureProvenance = Exclude<ExecutionMetricValue['provenance'], 'unavailable'>;

/** Null once an operand is missing or the sum can't be counted exactly. */
export function safeAdd(left: number | null, right: number | null): number | null {
  const sum = left === null || right === null ? null : left + right;
  return Number.isSafeInteger(sum) ? sum : null;
}

/** Milliseconds; null for none and for a text that tells no time. */
export function timeOf(timestamp: string | null | undefined): number | null {
  const time = timestamp == null ? Number.NaN : Date.parse(timestamp);
  return Number.isFinite(time) ? time : null;
}

export function sortedSources(ids: Iterable<string>): string[] {
  return [...new Set(ids)].sort();
}

/** Whether a record may name all its sources: neither too many, nor by names that are too long together. */
export function fitsItsSources(record: ExecutionMetricValue | ExecutionCost): boolean {
  const { maxSources, metricValueBytes } = AI_EXECUTION_METRIC_LIMITS;
  return record.sourceIds.length <= maxSources && inspectAiTaskGraph(record, metricValueBytes).ok;
}

export function unavailable(unit: MetricUnit, reasonCode: string): ExecutionMetricValue {
  return { status: 'unavailable', unit, value: null, provenance: 'unavailable', reasonCode, sourceIds: [] };
}

export function available(
  unit: MetricUnit,
  value: number | null,
  provenance: FigureProvenance,
  sourceIds: Iterable<string>,
): ExecutionMetricValue {
  if (value === null || !Number.isSafeInteger(value) || value < 0) return unavailable(unit, 'metric_value_overflow');
  const sources = sortedSources(sourceIds);
  const figure = { status: 'available', unit, value, provenance, reasonCode: null, sourceIds: sources } as const;
  return fitsItsSources(figure) ? figure : unavailable(unit, 'metric_source_limit');
}

export function isUsable(measurement: unknown): measurement is ExecutionMeasurement {
  return validateExecutionMeasurement(measurement) && measurement.status === 'available';
}

/** A text that is a whole number; null counts as the first revision. */
function orderOf(revision: string | null): number {
  if (revision === null) return 0;
  return revision.trim() === '' ? Number.NaN : Number(revision);
}

/** Of two totals of one source, the one that restates the other. */
function newer(held: ExecutionMeasurement, next: ExecutionMeasurement): ExecutionMeasurement {
  const [before, after] = [orderOf(held.sourceRevision), orderOf(next.sourceRevision)];
  if (Number.isSafeInteger(before) && Number.isSafeInteger(after) && before !== after) {
    return after > before ? next : held;
  }
  return (timeOf(next.observedAt) ?? -Infinity) > (timeOf(held.observedAt) ?? -Infinity) ? next : held;
}

/** Leaves out what was observed twice: an older total of the same source, and a repeated revision. */
export function dedupeMeasurements(measurements: readonly unknown[]): ExecutionMeasurement[] {
  const deltas = new Map<string, ExecutionMeasurement>();
  const totals = new Map<string, ExecutionMeasurement>();
  for (const measurement of measurements) {
    if (!isUsable(measurement)) continue;
    const { sourceId, sourceRevision, accounting } = measurement;
    if (accounting === 'cumulative') {
      const held = totals.get(sourceId);
      totals.set(sourceId, held ? newer(held, measurement) : measurement);
    } else {
      deltas.set(`${sourceId}\0${sourceRevision ?? ''}`, measurement);
    }
  }
  return [...deltas.values(), ...totals.values()];
}
