/*
 * Checks the validators of single figures, costs, summaries and measurements. Each test starts
 * from a valid object, shows that it passes, and then spreads small changes over it that must be
 * refused. The figure and the cost at module level are shared between tests, so a change to either
 * shifts what later tests prove. Most rules tested here tie several members together, which is why
 * the valid variants change more than one member at once.
 */
import { expect, test } from 'vitest';
import {
  validateExecutionCost,
  validateExecutionMeasurement,
  validateExecutionMetricSummary,
  validateExecutionMetricValue,
} from './metrics.ts';

const value = {
  status: 'available',
  unit: 'tokens',
  value: 1,
  provenance: 'estimated',
  reasonCode: null,
  sourceIds: [],
};

test('a figure is there with its value, or missing with its reason', () => {
  // To go from present to missing, status, value, provenance and reason must all change together.
  const missing = { ...value, status: 'unavailable', value: null, provenance: 'unavailable', reasonCode: 'why' };
  expect([value, missing].every(validateExecutionMetricValue)).toBe(true);
  // An empty reason is still a reason, so it may not stand beside a value. A missing figure may
  // not claim 0, a count may not be negative, and source ids must be in ascending order.
  for (const bad of [
    { ...value, reasonCode: '' },
    { ...missing, value: 0 },
    { ...value, value: -1 },
    { ...value, sourceIds: ['b', 'a'] },
  ]) {
    expect(validateExecutionMetricValue(bad)).toBe(false);
  }
});

/**
 * A share of a subscription's fee: it needs a profile, a positive fee, a period and at least one
 * observed execution.
 */
const calculation = {
  catalogRevision: null,
  profileRevision: 'p',
  periodFeeMicros: 1,
  periodStart: '2026-01-01T00:00:00Z',
  periodEnd: '2026-02-01T00:00:00Z',
  observedExecutions: 1,
  coverage: 'vorn-observed-only',
  provisional: true,
};
const cost = {
  status: 'available',
  kind: 'subscription-allocated',
  micros: 5,
  currency: 'USD',
  provenance: 'estimated',
  reasonCode: null,
  calculation,
  sourceIds: [],
};
/**
 * The opposite case, a price from a catalogue: the catalogue's revision is set and everything
 * about the subscription is null.
 */
const priced = {
  ...calculation,
  catalogRevision: 'c',
  profileRevision: null,
  periodFeeMicros: null,
  periodStart: null,
  periodEnd: null,
  observedExecutions: null,
  coverage: 'exact-execution',
  provisional: false,
};

test('a cost says how it was found', () => {
  // The kind decides which provenance and which calculation are allowed, so they are changed along
  // with it.
  const equivalent = { ...cost, kind: 'api-equivalent', calculation: priced };
  const billed = { ...cost, kind: 'actual-billed', provenance: 'provider-reported', calculation: null };
  expect([cost, equivalent, billed].every(validateExecutionCost)).toBe(true);
  // In turn: a period of no length, a provisional catalogue price, a billed amount with a
  // calculation, an available cost without an amount, and an available cost whose kind says there
  // is none.
  for (const bad of [
    { ...cost, calculation: { ...calculation, periodEnd: calculation.periodStart } },
    { ...equivalent, calculation: { ...priced, provisional: true } },
    { ...billed, calculation: priced },
    { ...billed, micros: null },
    { ...cost, kind: 'unavailable' },
  ]) {
    expect(validateExecutionCost(bad)).toBe(false);
  }
});

test('a summary counts its retries, and says between which states its changes lie', () => {
  const missing = { ...value, status: 'unavailable', value: null, provenance: 'unavailable', reasonCode: 'why' };
  // Builds one figure per name, all in the given unit. Each has its own array of source ids, so
  // that none is shared within the summary.
  const figures = (unit: string, ...names: string[]) =>
    Object.fromEntries(names.map((name) => [name, { ...value, unit, sourceIds: [] }]));
  const lines = figures('lines', 'added', 'changed', 'deleted');
  const changes = { ...lines, ...figures('files', 'files'), baselineId: 'before', resultId: 'after' };
  const summary = {
    schemaVersion: 1,
    scope: { kind: 'task', id: 't' },
    revision: 1,
    computedAt: '2026-01-01T00:00:00Z',
    coverage: 'complete',
    includedTaskIds: ['t'],
    includedAttemptIds: [],
    duration: figures('milliseconds', 'taskElapsedMs', 'attemptsWallTotalMs', 'activeRuntimeMs'),
    changes,
    tokens: figures('tokens', 'input', 'output', 'cacheRead', 'cacheWrite', 'total'),
    costs: [],
    interactions: figures('count', 'total', 'permission', 'clarification', 'other'),
    attempts: { total: 0, retries: 0 },
    verification: 'passed',
    delivery: 'succeeded',
  };
  // One missing figure among the four is enough to make both ids null, although the line counts
  // are still there.
  const unknown = { ...changes, files: { ...missing, unit: 'files', sourceIds: [] }, baselineId: null, resultId: null };
  expect(validateExecutionMetricSummary(summary)).toBe(true);
  expect(validateExecutionMetricSummary({ ...summary, changes: unknown })).toBe(true);
  // Three attempts mean two retries, not three. The next two break the rule for the ids, first
  // with one missing beside complete figures, then with one present beside an incomplete set. The
  // last gives the number of files in lines.
  for (const bad of [
    { attempts: { total: 3, retries: 3 } },
    { changes: { ...changes, resultId: null } },
    { changes: { ...unknown, baselineId: 'before' } },
    { changes: { ...changes, files: lines['added'] } },
  ]) {
    // Each case replaces a single top-level member, so the rest of the summary stays valid.
    expect(validateExecutionMetricSummary({ ...summary, ...bad })).toBe(false);
  }
});

test('a measurement carries the detail of its kind and no other', () => {
  const measurement = {
    schemaVersion: 1,
    id: 'm',
    taskId: 't',
    attemptId: 'a',
    generation: 1,
    kind: 'tokens',
    scope: { kind: 'attempt', id: 'a' },
    unit: 'tokens',
    status: 'available',
    value: 3,
    provenance: 'provider-reported',
    reasonCode: null,
    sourceId: 's',
    sourceRevision: null,
    observedAt: '2026-01-01T00:00:00Z',
    accounting: 'cumulative',
    components: [{ name: 'input', value: 3 }],
  };
  // Tokens need no detail. A cost needs its `cost` member, so changing the kind alone fails and
  // adding the member passes. The last case puts a cost on a measurement of tokens, which may not
  // carry one.
  expect(validateExecutionMeasurement(measurement)).toBe(true);
  expect(validateExecutionMeasurement({ ...measurement, kind: 'cost' })).toBe(false);
  expect(validateExecutionMeasurement({ ...measurement, kind: 'cost', unit: 'micros', cost })).toBe(true);
  expect(validateExecutionMeasurement({ ...measurement, cost })).toBe(false);
});
