/**
 * How long an agent's task ran, what it used and what it cost. Every figure is there with its sources, or missing with
 * a reason: nothing is guessed into a zero.
 */
import { isBoolean, isRecord } from '../records/members.ts';
import {
  distinct,
  having,
  listOf,
  nullable,
  oneOf,
  optional,
  shape,
  text,
  textLike,
  wholeNumber,
  type Test,
  type Tested,
} from '../records/shapes.ts';
import { inspectAiTaskGraph } from './graph.ts';
import { isAgentSourceId, isAgentTaskId, isAgentToken, isAgentWord, isAiTimestamp } from './values.ts';

export const AI_EXECUTION_METRICS_SCHEMA_VERSION = 1;

/**
 * The bound for a metric value also applies to a cost and to a whole measurement, since all three
 * go through `fits` with it.
 */
export const AI_EXECUTION_METRIC_LIMITS = Object.freeze({
  metricValueBytes: 128 * 1024,
  summaryBytes: 2 * 1024 * 1024,
  /** Source ids of one figure. */
  maxSources: 256,
  maxCosts: 8,
});
const LIMITS = AI_EXECUTION_METRIC_LIMITS;

/**
 * Money is not among these units. A cost has its own form, and only a measurement accepts "micros"
 * besides.
 */
export const METRIC_UNITS = Object.freeze(['milliseconds', 'tokens', 'count', 'lines', 'files'] as const);
export type MetricUnit = (typeof METRIC_UNITS)[number];
export const INTERACTION_KINDS = Object.freeze(['permission', 'clarification', 'other'] as const);
export type InteractionKind = (typeof INTERACTION_KINDS)[number];

const isCount = wholeNumber();
/**
 * Unlike a count, an amount of money may be negative, down to the smallest integer that a number
 * holds exactly.
 */
const isMicros = wholeNumber(-Number.MAX_SAFE_INTEGER);
/**
 * An empty text is a valid reason. The validators compare with null, so "" still counts as a
 * reason given.
 */
const isReason = text(0, 128);
const isCurrency = textLike(/^[A-Z]{3}$/, 3);
const isProvenance = oneOf('provider-reported', 'host-observed', 'estimated', 'unavailable');

/**
 * Strictly ascending by UTF-16 code units: ["a", "b"] passes, ["b", "a"] and ["a", "a"] do not. An
 * empty list is sorted.
 */
function isSorted(ids: readonly string[]): boolean {
  return ids.every((id, index) => index === 0 || ids[index - 1]! < id);
}
/**
 * A fixed order gives the same set of sources only one possible form.
 */
const sourceIds = having(distinct(listOf(isAgentSourceId, 0, LIMITS.maxSources)), isSorted);

/**
 * Checks the members one by one. That they agree with the status is left to
 * validateExecutionMetricValue, so this form alone would let an available figure without a value
 * through.
 */
const hasValueForm = shape({
  status: oneOf('available', 'unavailable'),
  unit: oneOf(...METRIC_UNITS),
  value: nullable(isCount),
  provenance: isProvenance,
  reasonCode: nullable(isReason),
  sourceIds,
});
export type ExecutionMetricValue = Tested<typeof hasValueForm>;

/**
 * Cheap bounds come before the member checks in each validator that calls this. A list or a null
 * fails at isRecord.
 */
function fits(value: unknown, maxBytes: number): boolean {
  return isRecord(value) && inspectAiTaskGraph(value, maxBytes).ok;
}

export function validateExecutionMetricValue(value: unknown): value is ExecutionMetricValue {
  if (!fits(value, LIMITS.metricValueBytes) || !hasValueForm(value)) return false;
  const isAvailable = value.status === 'available';
  // Each comparison is an equivalence, so it forbids both directions: a missing figure with a
  // value, and an available one without. A value of 0 is therefore a real zero, measured or
  // estimated, while an unknown one is null.
  return (
    (value.value !== null) === isAvailable &&
    (value.provenance !== 'unavailable') === isAvailable &&
    (value.reasonCode === null) === isAvailable
  );
}

/**
 * Which combinations of kind, provenance and calculation make sense is decided in
 * validateExecutionCost.
 */
const hasCostForm = shape({
  status: oneOf('available', 'unavailable'),
  kind: oneOf('actual-billed', 'provider-estimated', 'api-equivalent', 'subscription-allocated', 'unavailable'),
  /** Millionths of the currency's unit. */
  micros: nullable(isMicros),
  currency: nullable(isCurrency),
  provenance: oneOf('provider-reported', 'estimated', 'unavailable'),
  reasonCode: nullable(isReason),
  calculation: nullable(
    shape({
      catalogRevision: nullable(isAgentToken),
      profileRevision: nullable(isAgentToken),
      periodFeeMicros: nullable(isMicros),
      periodStart: nullable(isAiTimestamp),
      periodEnd: nullable(isAiTimestamp),
      observedExecutions: nullable(isCount),
      coverage: oneOf('exact-execution', 'vorn-observed-only'),
      provisional: isBoolean,
    }),
  ),
  sourceIds,
});
export type ExecutionCost = Tested<typeof hasCostForm>;

export function validateExecutionCost(value: unknown): value is ExecutionCost {
  if (!fits(value, LIMITS.metricValueBytes) || !hasCostForm(value)) return false;
  const { kind, micros, currency, provenance, reasonCode, calculation } = value;
  // A missing cost has no amount, no currency and no calculation, and must give a reason. Kind and
  // provenance both have to say "unavailable" as well.
  if (value.status === 'unavailable') {
    const hasNothing = micros === null && currency === null && calculation === null;
    return kind === 'unavailable' && hasNothing && provenance === 'unavailable' && reasonCode !== null;
  }
  // From here on the cost is available, so amount and currency must be there and a reason must
  // not.
  if (micros === null || currency === null || reasonCode !== null) return false;
  switch (kind) {
    case 'actual-billed':
    case 'provider-estimated':
      // The provider named the amount, so there is no calculation to show.
      return provenance === 'provider-reported' && calculation === null;
    case 'api-equivalent':
      // An amount worked out from prices is an estimate and must show the catalogue it was worked
      // out with.
      return provenance === 'estimated' && calculation !== null && isPriced(calculation);
    case 'subscription-allocated':
      return provenance === 'estimated' && calculation !== null && isShared(calculation);
    // Reached by the kind "unavailable", which contradicts an available status.
    default:
      return false;
  }
}

type Calculation = NonNullable<ExecutionCost['calculation']>;

function isPriced(calculation: Calculation): boolean {
  // The rest pattern gathers the profile, the fee, both ends of the period and the observed
  // executions. A member added to the calculation's shape would land here too, and would have to
  // be null for a catalogue price until it is named in the pattern.
  const { catalogRevision, coverage, provisional, ...subscription } = calculation;
  return (
    catalogRevision !== null &&
    coverage === 'exact-execution' &&
    !provisional &&
    Object.values(subscription).every((member) => member === null)
  );
}

function isShared(calculation: Calculation): boolean {
  const { profileRevision, periodFeeMicros, periodStart, periodEnd, observedExecutions, coverage } = calculation;
  // A fee or a number of executions that is null counts as 0 and fails like a real 0. The times
  // are parsed before they are compared, because as texts "00:00:00.5Z" would sort before
  // "00:00:00Z". Equal ends fail as well, so the period has a length. The catalogue's revision and
  // `provisional` are not restricted here.
  return (
    profileRevision !== null &&
    (periodFeeMicros ?? 0) > 0 &&
    periodStart !== null &&
    periodEnd !== null &&
    Date.parse(periodStart) < Date.parse(periodEnd) &&
    (observedExecutions ?? 0) > 0 &&
    coverage === 'vorn-observed-only'
  );
}

/**
 * Makes a check for one place in the summary. Without the unit, a valid figure of tokens would
 * pass where lines are expected.
 */
function metric(unit: MetricUnit): Test<ExecutionMetricValue> {
  return (value): value is ExecutionMetricValue => validateExecutionMetricValue(value) && value.unit === unit;
}

const isScope = shape({ kind: isAgentWord, id: text(1, 4096) });
const isIdentityText = nullable(text(1, 1024));
/**
 * Sorted and without duplicates, like the source ids, so that the same tasks or attempts are
 * listed in one way only.
 */
const sortedIds = having(distinct(listOf(isAgentToken, 0, 10_000)), isSorted);

/**
 * The units are fixed here place by place. Rules across members, for retries and for the ids of
 * the changes, follow in validateExecutionMetricSummary.
 */
const hasSummaryForm = shape({
  schemaVersion: oneOf(AI_EXECUTION_METRICS_SCHEMA_VERSION),
  scope: isScope,
  revision: isCount,
  computedAt: isAiTimestamp,
  coverage: oneOf('complete', 'partial', 'degraded'),
  includedTaskIds: sortedIds,
  includedAttemptIds: sortedIds,
  duration: shape({
    taskElapsedMs: metric('milliseconds'),
    attemptsWallTotalMs: metric('milliseconds'),
    activeRuntimeMs: metric('milliseconds'),
  }),
  changes: shape({
    added: metric('lines'),
    changed: metric('lines'),
    deleted: metric('lines'),
    files: metric('files'),
    baselineId: isIdentityText,
    resultId: isIdentityText,
  }),
  tokens: shape({
    input: metric('tokens'),
    output: metric('tokens'),
    cacheRead: metric('tokens'),
    cacheWrite: metric('tokens'),
    total: metric('tokens'),
  }),
  costs: listOf(validateExecutionCost, 0, 8),
  interactions: shape({
    total: metric('count'),
    permission: metric('count'),
    clarification: metric('count'),
    other: metric('count'),
  }),
  attempts: shape({ total: isCount, retries: isCount }),
  verification: oneOf('passed', 'failed', 'blocked', 'cancelled', 'skipped', 'unavailable'),
  delivery: oneOf('succeeded', 'failed', 'conflict', 'cancelled', 'unavailable'),
});
export type ExecutionMetricSummary = Tested<typeof hasSummaryForm>;

export function validateExecutionMetricSummary(value: unknown): value is ExecutionMetricSummary {
  if (!fits(value, LIMITS.summaryBytes) || !hasSummaryForm(value)) return false;
  const { attempts, changes } = value;
  const { added, changed, deleted, files, baselineId, resultId } = changes;
  // All four figures must be available; a single missing one makes the changes unattributed.
  const isAttributed = [added, changed, deleted, files].every(({ status }) => status === 'available');
  // The first attempt is no retry: 3 attempts give 2 retries, 1 gives 0, and Math.max keeps 0
  // attempts from giving -1. Both ids are set exactly when the changes are attributed, so one id
  // alone never passes.
  return (
    attempts.retries === Math.max(0, attempts.total - 1) &&
    [baselineId, resultId].every((id) => (id !== null) === isAttributed)
  );
}

/** The lines of one final set of changes. */
export const validateExecutionChangeRecord = shape({
  artifactId: isAgentToken,
  baselineId: isIdentityText,
  resultId: isIdentityText,
  files: nullable(isCount),
  added: isCount,
  changed: isCount,
  deleted: isCount,
  final: isBoolean,
});

/**
 * The three detail members at the end are optional here. validateExecutionMeasurement decides by
 * kind which of them may or must be present.
 */
const hasMeasurementForm = shape({
  schemaVersion: oneOf(1),
  id: isAgentToken,
  taskId: isAgentTaskId,
  /** Null for the task as a whole. */
  attemptId: nullable(isAgentToken),
  generation: wholeNumber(1),
  kind: oneOf('tokens', 'duration', 'interaction', 'changes', 'cost'),
  scope: isScope,
  /** A cost is counted in millionths of its currency's unit. */
  unit: oneOf(...METRIC_UNITS, 'micros'),
  status: oneOf('available', 'unavailable'),
  value: nullable(isMicros),
  provenance: isProvenance,
  reasonCode: nullable(isReason),
  sourceId: isAgentSourceId,
  sourceRevision: nullable(text(0, 256)),
  observedAt: isAiTimestamp,
  /** "cumulative" restates the source's running total each time. */
  accounting: nullable(oneOf('cumulative')),
  components: listOf(shape({ name: isAgentWord, value: isCount }), 0, 32),
  interaction: optional(
    shape({
      requestId: isAgentSourceId,
      correlationId: nullable(isAgentSourceId),
      kind: oneOf(...INTERACTION_KINDS),
      status: isAgentWord,
      resolvedAt: nullable(isAiTimestamp),
    }),
  ),
  change: optional(validateExecutionChangeRecord),
  cost: optional(validateExecutionCost),
});
export type ExecutionMeasurement = Tested<typeof hasMeasurementForm>;

/** The member in which a kind of measurement carries more than its value. */
const DETAIL = { interaction: 'interaction', changes: 'change', cost: 'cost', tokens: null, duration: null } as const;
/**
 * Must name every detail member that DETAIL can point to, since the check for stray details walks
 * this list.
 */
const DETAILS = ['interaction', 'change', 'cost'] as const;

/** One observation of an attempt, from which the summaries are made. */
export function validateExecutionMeasurement(value: unknown): value is ExecutionMeasurement {
  if (!fits(value, LIMITS.metricValueBytes) || !hasMeasurementForm(value)) return false;
  const isAvailable = value.status === 'available';
  // The member's name can differ from the kind: "changes" leads to `change`. For tokens and
  // durations it is null, so none of the details may be there.
  const detail = DETAIL[value.kind];
  // An unavailable measurement has no value and gives a reason, and it may leave out its detail.
  // An available one must carry the detail of its kind, but its value may be null, which a figure
  // does not allow. A detail that is present but undefined counts as absent.
  return (
    (value.provenance !== 'unavailable') === isAvailable &&
    (value.reasonCode === null) === isAvailable &&
    (isAvailable || value.value === null) &&
    DETAILS.every((name) => value[name] === undefined || name === detail) &&
    (!isAvailable || detail === null || value[detail] !== undefined)
  );
}
