/** Single figures of a metric summary: there with their sources, or missing with a reason. */
import { hash } from 'node:crypto';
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

/**
 * The record with its sources, given from the oldest on. There may be more than it can name, or their names may be too
 * long together: then the older ones are named as one.
 */
export function withSources<Figure extends ExecutionMetricValue | ExecutionCost>(
  record: Figure,
  given: Iterable<string>,
): Figure {
  const ids = [...new Set(given)];
  for (let room: number = AI_EXECUTION_METRIC_LIMITS.maxSources; ; room = Math.floor(room / 2)) {
    const folded = ids.length > room ? ids.slice(0, ids.length - room + 1) : [];
    const earlier = folded.length > 0 ? [`earlier:${folded.length}:${hash('sha256', folded.join('\n'))}`] : [];
    const named = { ...record, sourceIds: [...earlier, ...ids.slice(folded.length)].sort() };
    if (room <= 1 || inspectAiTaskGraph(named, AI_EXECUTION_METRIC_LIMITS.metricValueBytes).ok) return named;
  }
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
  const figure = { status: 'available', unit, value, provenance, reasonCode: null, sourceIds: [] } as const;
  return withSources<ExecutionMetricValue>(figure, sourceIds);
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
