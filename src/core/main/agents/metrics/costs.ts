/** Costs of the same kind are added up; of different kinds they stay apart, since they answer different questions. */
import {
  AI_EXECUTION_METRIC_LIMITS,
  validateExecutionCost,
  type ExecutionCost,
  type ExecutionMeasurement,
} from '#contracts/shared/ai-tasks/metrics.ts';
import { canonicalJson2 } from '#contracts/shared/json/canonical.ts';
import { dedupeMeasurements, safeAdd, withSources } from './figures.ts';

const { maxCosts } = AI_EXECUTION_METRIC_LIMITS;

/** What was really paid comes first. */
const COST_PRIORITY: readonly ExecutionCost['kind'][] = [
  'actual-billed',
  'provider-estimated',
  'api-equivalent',
  'subscription-allocated',
  'unavailable',
];
/** Costs of one summary. */
const MAX_SHOWN = 8;

/**
 * These are worked out anew as more is known, so costSummary keeps only the latest per source.
 * Costs of the other kinds are added up.
 */
const CALCULATED: readonly string[] = ['api-equivalent', 'subscription-allocated'];

/**
 * The reason codes used here end in 'overflow' or '_limit', which the coverage of a summary reads
 * as degraded.
 */
function unavailableCost(reasonCode: string): ExecutionCost {
  return {
    status: 'unavailable',
    kind: 'unavailable',
    micros: null,
    currency: null,
    provenance: 'unavailable',
    reasonCode,
    calculation: null,
    sourceIds: [],
  };
}

function calculationKey({ calculation }: ExecutionCost): string {
  return calculation === null ? '' : canonicalJson2(calculation);
}

/**
 * Needs a group with at least one cost, whose members agree in all that the group key holds; the
 * first then stands for the rest. 2 and 3 micros become 5. A sum that is too large loses its
 * amount and kind but keeps the sources.
 */
function merged(costs: readonly ExecutionCost[]): ExecutionCost {
  const micros = costs.reduce<number | null>((sum, cost) => safeAdd(sum, cost.micros), 0);
  const total = micros === null ? unavailableCost('cost_aggregation_overflow') : { ...costs[0]!, micros };
  return withSources(
    total,
    costs.flatMap(({ sourceIds }) => sourceIds),
  );
}

/**
 * Compares code units and not by locale, so the order is the same on every machine.
 */
function compareTexts(left: string, right: string): number {
  return left < right ? -1 : Number(left > right);
}

/** One cost for each kind, currency and way of reckoning. */
export function executionCostBreakdown(costs: readonly unknown[]): ExecutionCost[] {
  const valid = costs.filter(validateExecutionCost);
  const found = valid.filter(({ status }) => status === 'available');
  if (found.length === 0) {
    // One reason is enough, and taking the smallest makes it independent of the input order: 'b'
    // and 'a' give 'a'. The filter above made a new array, so the sort leaves the caller's alone.
    return valid.sort((left, right) => compareTexts(left.reasonCode ?? '', right.reasonCode ?? '')).slice(0, 1);
  }
  // The separator keeps neighbouring fields from running into each other and making two groups
  // look like one.
  const groups = Map.groupBy(found, (cost) =>
    [cost.kind, cost.currency, cost.provenance, calculationKey(cost)].join('\0'),
  );
  if (groups.size > maxCosts) return [unavailableCost('cost_group_limit')];
  // A group that overflowed has the kind 'unavailable' and so sorts last. It has lost its currency
  // and calculation too, which is why ties are broken by `first`.
  return [...groups.values()]
    .map((costs) => ({ first: costs[0]!, cost: merged(costs) }))
    .sort(
      (left, right) =>
        COST_PRIORITY.indexOf(left.cost.kind) - COST_PRIORITY.indexOf(right.cost.kind) ||
        compareTexts(left.first.currency ?? '', right.first.currency ?? '') ||
        compareTexts(calculationKey(left.first), calculationKey(right.first)),
    )
    .map(({ cost }) => cost);
}

/** Whether an estimate replaces an older one of the same source. */
function isLater(held: ExecutionMeasurement, next: ExecutionMeasurement): boolean {
  // Only equal times let the revisions decide, and those are compared as texts.
  if (held.observedAt !== next.observedAt) return Date.parse(next.observedAt) > Date.parse(held.observedAt);
  return String(next.sourceRevision) > String(held.sourceRevision);
}

/** `given` are further costs of the same tasks. */
export function costSummary(
  measurements: readonly ExecutionMeasurement[],
  given: readonly ExecutionCost[],
): ExecutionCost[] {
  const measured: ExecutionCost[] = [];
  const calculated = new Map<string, ExecutionMeasurement>();
  for (const measurement of dedupeMeasurements(measurements.filter(({ kind }) => kind === 'cost'))) {
    const { cost, sourceId } = measurement;
    if (!cost) continue;
    if (!CALCULATED.includes(cost.kind)) {
      measured.push(cost);
      continue;
    }
    // The kind is part of the key, so both kinds of estimate from one source are kept side by
    // side.
    const key = `${cost.kind}\0${sourceId}`;
    const held = calculated.get(key);
    if (!held || isLater(held, measurement)) calculated.set(key, measurement);
  }
  const estimates = [...calculated.values()].flatMap(({ cost }) => cost ?? []);
  // A given cost that is unavailable is left out, while a measured one stays and can supply the
  // reason if nothing else is there.
  const listed = given.filter(({ status }) => status === 'available');
  const costs = executionCostBreakdown([...measured, ...estimates, ...listed]);
  // The list is dropped as a whole rather than cut, since a shortened one would look like all the
  // costs.
  return costs.length <= MAX_SHOWN && costs.every(validateExecutionCost) ? costs : [];
}
