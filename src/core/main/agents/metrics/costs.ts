/** Costs of the same kind are added up; of different kinds they stay apart, since they answer different questions. */
import {
  AI_EXECUTION_METRIC_LIMITS,
  validateExecutionCost,
  type ExecutionCost,
  type ExecutionMeasurement,
} from '#contracts/shared/ai-tasks/metrics.ts';
import { canonicalJson2 } from '#contracts/shared/json/canonical.ts';
import { dedupeMeasurements, fitsItsSources, sortedSources } from './figures.ts';

const { maxSources, maxCosts } = AI_EXECUTION_METRIC_LIMITS;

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

const CALCULATED: readonly string[] = ['api-equivalent', 'subscription-allocated'];

function unavailableCost(reasonCode: string, sourceIds: readonly string[] = []): ExecutionCost {
  const kept = sourceIds.slice(0, maxSources);
  const cost: ExecutionCost = {
    status: 'unavailable',
    kind: 'unavailable',
    micros: null,
    currency: null,
    provenance: 'unavailable',
    reasonCode,
    calculation: null,
    sourceIds: kept,
  };
  // More would make the record itself invalid, and then nobody would learn why the cost is missing.
  return fitsItsSources(cost) ? cost : unavailableCost(reasonCode, kept.slice(0, kept.length / 2));
}

function calculationKey({ calculation }: ExecutionCost): string {
  return calculation === null ? '' : canonicalJson2(calculation);
}

function merged(held: ExecutionCost, next: ExecutionCost): ExecutionCost {
  if (held.status === 'unavailable') return held;
  const sourceIds = sortedSources([...held.sourceIds, ...next.sourceIds]);
  const cost = { ...held, micros: (held.micros ?? 0) + (next.micros ?? 0), sourceIds };
  if (!fitsItsSources(cost)) return unavailableCost('cost_source_limit', sourceIds);
  return Number.isSafeInteger(cost.micros) ? cost : unavailableCost('cost_aggregation_overflow', sourceIds);
}

function compareTexts(left: string, right: string): number {
  return left < right ? -1 : Number(left > right);
}

/** One cost for each kind, currency and way of reckoning. */
export function executionCostBreakdown(costs: readonly unknown[]): ExecutionCost[] {
  const valid = costs.filter(validateExecutionCost);
  const found = valid.filter(({ status }) => status === 'available');
  if (found.length === 0) {
    return valid.sort((left, right) => compareTexts(left.reasonCode ?? '', right.reasonCode ?? '')).slice(0, 1);
  }
  const groups = new Map<string, { readonly first: ExecutionCost; readonly cost: ExecutionCost }>();
  for (const cost of found) {
    const key = [cost.kind, cost.currency, cost.provenance, calculationKey(cost)].join('\0');
    const group = groups.get(key);
    const first = group?.first ?? cost;
    groups.set(key, { first, cost: group ? merged(group.cost, cost) : cost });
  }
  if (groups.size > maxCosts) return [unavailableCost('cost_group_limit')];
  return [...groups.values()]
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
    const key = `${cost.kind}\0${sourceId}`;
    const held = calculated.get(key);
    if (!held || isLater(held, measurement)) calculated.set(key, measurement);
  }
  const estimates = [...calculated.values()].flatMap(({ cost }) => cost ?? []);
  const listed = given.filter(({ status }) => status === 'available');
  const costs = executionCostBreakdown([...measured, ...estimates, ...listed]);
  return costs.length <= MAX_SHOWN && costs.every(validateExecutionCost) ? costs : [];
}
