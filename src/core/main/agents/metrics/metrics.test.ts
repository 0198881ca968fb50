/*
 * Checks how observations of a task turn into its summary: which tasks a scope picks, how time,
 * tokens, questions, lines and costs are counted, and what is reported when a figure is missing or
 * too large. Small builders make records with defaults that a test overrides where it matters, and
 * `aggregate` passes them on with one task and one attempt of ten seconds. The last tests go
 * through the ledger instead, where each measurement yields a new entry that is fed into the next
 * call. Tests share only constants and builders, so their order does not matter.
 */
import { expect, test } from 'vitest';
import { isTaskLedgerRecord } from '#contracts/shared/ai-tasks/ledger/records.ts';
import { LEDGER_TIME, ledgerAttempt, ledgerRecord } from '#contracts/shared/ai-tasks/ledger/testing.ts';
import {
  AI_EXECUTION_METRIC_LIMITS,
  validateExecutionMeasurement,
  type ExecutionCost,
  type ExecutionMeasurement,
} from '#contracts/shared/ai-tasks/metrics.ts';
import { aggregateExecutionMetrics, type ExecutionMetricsInput } from './aggregation.ts';
import { executionCostBreakdown } from './costs.ts';
import { appendTaskMetricMeasurement, isNewer } from './measurements.ts';
import { lineChangeStats } from './parts.ts';

/**
 * Seconds after one fixed instant, so no expected duration depends on the clock.
 */
const at = (seconds: number): string => new Date(Date.UTC(2026, 0, 1) + seconds * 1000).toISOString();
/**
 * An end of null makes an attempt that still runs.
 */
const attempt = (id: string, start: number, end: number | null) => ({
  id,
  taskId: 'task',
  startedAt: at(start),
  endedAt: end === null ? null : at(end),
});

function measurement(changed: Partial<ExecutionMeasurement> = {}): ExecutionMeasurement {
  const made: ExecutionMeasurement = {
    schemaVersion: 1,
    id: 'm',
    taskId: 'task',
    attemptId: null,
    generation: 1,
    kind: 'tokens',
    scope: { kind: 'task', id: 'task' },
    unit: 'tokens',
    status: 'available',
    value: 1,
    provenance: 'provider-reported',
    reasonCode: null,
    sourceId: 'source',
    sourceRevision: null,
    observedAt: at(1),
    accounting: null,
    components: [],
    ...changed,
  };
  // Aggregation silently skips invalid measurements, so without this check a mistake in a test
  // would show up only as a puzzling missing figure.
  if (!validateExecutionMeasurement(made)) throw new Error('The test made an invalid measurement');
  return made;
}
/**
 * The count sits in the component, which is what the token figures are summed from; the
 * measurement's own `value` stays 1 and has no effect on them.
 */
const tokens = (name: string, value: number, changed: Partial<ExecutionMeasurement> = {}) =>
  measurement({ components: [{ name, value }], ...changed });

const task = { id: 'task', kind: 'structured-session', lineage: { rootTaskId: 'root' }, associations: [] };
/**
 * The present is second 100, well after the default attempt has ended at second 10.
 */
function aggregate(changed: Partial<ExecutionMetricsInput> = {}) {
  return aggregateExecutionMetrics({
    scope: { kind: 'task', id: 'task' },
    tasks: [task],
    attempts: [attempt('a', 0, 10)],
    interactionObserved: true,
    degraded: false,
    revision: 1,
    now: at(100),
    ...changed,
  });
}

test('a scope names its tasks, or there is no summary', () => {
  const association = { namespace: 'n', kind: 'k', id: 'i', revision: '1' };
  const tasks = [{ ...task, associations: [association] }];
  // The last row finds the task by the key of its association: namespace, kind and id, without the
  // revision. Its scope kind 'issue' differs from the association's kind 'k', which does not
  // matter.
  for (const [kind, id, found] of [
    ['task', 'task', true],
    ['task', 'other', false],
    ['attempt', 'a', true],
    ['attempt', 'b', false],
    ['process', 'root', true],
    ['issue', 'n\0k\0i', true],
  ] as const) {
    expect(aggregate({ scope: { kind, id }, tasks }) !== null, `${kind} ${id}`).toBe(found);
  }
});

test('time is counted once for the task and added up for its attempts', () => {
  // The spans are 10 s, 15 s and, for the one still running, 90 to 100 = 10 s. The last ends
  // before it starts and adds nothing, which makes 35 s. Elapsed time runs from second 0 to the
  // present, 100 s, with the overlap of the first two counted once.
  const attempts = [attempt('a', 0, 10), attempt('b', 5, 20), attempt('c', 90, null), attempt('d', 2, 1)];
  expect(aggregate({ attempts })).toMatchObject({
    duration: { taskElapsedMs: { value: 100_000 }, attemptsWallTotalMs: { value: 35_000 } },
    attempts: { total: 4, retries: 3 },
    coverage: 'partial',
  });
  // The default attempt has a readable start, so the present is really needed and a bad one can't
  // be passed over.
  expect(() => aggregate({ now: 'soon' })).toThrow('execution metrics require an exact current timestamp');
});

test('a total restates the one before, and a repeated piece counts once', () => {
  const total = (revision: string, value: number) =>
    tokens('input', value, { accounting: 'cumulative', sourceRevision: revision, sourceId: 'total' });
  // Revision 7 holds against 4 although 4 comes later in the list. The two equal inputs share a
  // source and have no revision, so they count as one: 70 + 1 = 71. Revision 'b' makes the output
  // a piece of its own, and the total is 71 + 5 = 76.
  const measurements = [
    total('7', 70),
    total('4', 40),
    tokens('input', 1),
    tokens('input', 1),
    tokens('output', 5, { sourceRevision: 'b' }),
  ];
  expect(aggregate({ measurements })?.tokens).toMatchObject({
    input: { value: 71, sourceIds: ['source', 'total'] },
    output: { value: 5 },
    cacheRead: { reasonCode: 'cache_read_tokens_unavailable' },
    total: { value: 76 },
  });
  // Input alone gives no total, since a sum without the output would pass for the whole.
  expect(aggregate({ measurements: [tokens('input', 1)] })?.tokens).toMatchObject({
    output: { reasonCode: 'output_tokens_unavailable' },
    total: { reasonCode: 'total_tokens_unavailable' },
  });
});

test('questions to the person are counted by request, and a terminal hides them', () => {
  // The status doubles as the revision, so a request that moves on from 'pending' keeps its source
  // and changes only its revision.
  const asked = (sourceId: string, sourceRevision: string) =>
    measurement({
      kind: 'interaction',
      unit: 'count',
      sourceId,
      sourceRevision,
      components: [{ name: 'permission', value: 1 }],
      interaction: {
        requestId: sourceId,
        correlationId: null,
        kind: 'permission',
        status: sourceRevision,
        resolvedAt: null,
      },
    });
  // Three observations but two requests: 'p' was asked and then allowed, and only its latest state
  // counts.
  const measurements = [asked('p', 'pending'), asked('p', 'allowed'), asked('q', 'pending')];
  expect(aggregate({ measurements })?.interactions).toMatchObject({ total: { value: 2 }, permission: { value: 2 } });
  // Nothing asked is a real 0 as long as questions could be seen, with the ledger as its source;
  // otherwise the count is unavailable.
  expect(aggregate()?.interactions.total).toMatchObject({ value: 0, sourceIds: ['task-ledger'] });
  expect(aggregate({ interactionObserved: false })?.interactions.total.status).toBe('unavailable');
});

test('lines belong to the one final set of changes', () => {
  // Three lines removed and five added in one hunk read as three changed, two added and none
  // deleted.
  const set = (id: string, changed: object = {}) => ({
    id,
    taskId: 'task',
    baselineId: 'x',
    resultId: 'y',
    files: 1,
    hunks: [{ removed: 3, added: 5 }],
    final: true,
    ...changed,
  });
  // The second set is not final and has no say, so the first is still the only one.
  expect(aggregate({ changeSets: [set('a'), set('b', { final: false })] })?.changes).toMatchObject({
    changed: { value: 3, sourceIds: ['change-set:a'] },
    added: { value: 2 },
    deleted: { value: 0 },
    resultId: 'y',
  });
  // All four figures share one reason when the changes can't be told, so looking at `files` is
  // enough.
  const reason = (...changeSets: ReturnType<typeof set>[]) => aggregate({ changeSets })?.changes.files.reasonCode;
  expect(reason(set('a'), set('b'))).toBe('change_attribution_unavailable');
  expect(reason(set('a', { baselineId: null }))).toBe('change_attribution_unavailable');
  expect(reason(set('a', { hunks: [{ removed: -1, added: 0 }] }))).toBe('change_metric_invalid_or_overflow');
  // The deleted lines would pass the largest safe integer, and one lost count makes the whole
  // result null.
  expect(
    lineChangeStats([
      { removed: Number.MAX_SAFE_INTEGER, added: 0 },
      { removed: 1, added: 0 },
    ]),
  ).toBeNull();
});

const cost = (micros: number, changed: Partial<ExecutionCost> = {}): ExecutionCost => ({
  status: 'available',
  kind: 'actual-billed',
  micros,
  currency: 'USD',
  provenance: 'provider-reported',
  reasonCode: null,
  calculation: null,
  sourceIds: ['s'],
  ...changed,
});

test('costs of one kind and currency are added up, and what was paid stands first', () => {
  const estimated = cost(1, { kind: 'provider-estimated' });
  // Only the two billed USD costs agree in everything, so they merge into 2 + 3 = 5. The estimate
  // is given first but comes out last, and within one kind EUR stands before USD by its text.
  const merged = executionCostBreakdown([
    estimated,
    cost(2),
    cost(3, { sourceIds: ['r'] }),
    cost(4, { currency: 'EUR' }),
  ]);
  expect(merged.map(({ kind, currency, micros }) => [kind, currency, micros])).toEqual([
    ['actual-billed', 'EUR', 4],
    ['actual-billed', 'USD', 5],
    ['provider-estimated', 'USD', 1],
  ]);
  const missing = (reasonCode: string): ExecutionCost =>
    cost(0, {
      status: 'unavailable',
      kind: 'unavailable',
      micros: null,
      currency: null,
      provenance: 'unavailable',
      reasonCode,
    });
  // With nothing available a single reason is left, the smallest by text and not the first given.
  expect(executionCostBreakdown([missing('b'), missing('a')])).toEqual([missing('a')]);
});

test('a sum that can no longer be kept says so', () => {
  const given = (values: readonly ExecutionCost[]) =>
    aggregate({ costs: values.map((value) => ({ taskId: 'task', value })) });
  // One micro more than the largest safe integer can't be counted exactly, so the cost gives its
  // reason in place of a rounded amount.
  expect(given([cost(Number.MAX_SAFE_INTEGER), cost(1)])).toMatchObject({
    coverage: 'degraded',
    costs: [{ reasonCode: 'cost_aggregation_overflow' }],
  });
  // Each currency forms a group of its own, and nine are more than a summary may list.
  const currencies = ['AAA', 'BBB', 'CCC', 'DDD', 'EEE', 'FFF', 'GGG', 'HHH', 'III'];
  expect(given(currencies.map((currency) => cost(1, { currency })))?.costs).toMatchObject([
    { reasonCode: 'cost_group_limit' },
  ]);
});

test.each([
  { names: 'short', pad: 3 },
  { names: 'long', pad: 256 },
])('a task of any length has its figures, with its older sources named as one: $names names', ({ pad }) => {
  const { maxSources } = AI_EXECUTION_METRIC_LIMITS;
  // Twice as many sources as a figure can name. The padding character takes three bytes in UTF-8,
  // so the long names also put the limit on bytes to the test, not just the one on their number.
  const sourceIds = Array.from({ length: 2 * maxSources }, (_, index) => String(index).padStart(pad, '語'));
  const costs = sourceIds.map((sourceId) => ({ taskId: 'task', value: cost(1, { sourceIds: [sourceId] }) }));
  const summary = aggregate({ measurements: sourceIds.map((sourceId) => tokens('input', 1, { sourceId })), costs })!;
  expect(summary.coverage).not.toBe('degraded');
  for (const figure of [summary.tokens.input, summary.costs[0]!]) {
    // A cost keeps its number in `micros` and a token figure in `value`. Either way all sources
    // are in the sum, even those no longer named one by one.
    expect(figure).toMatchObject({ status: 'available', ['micros' in figure ? 'micros' : 'value']: 2 * maxSources });
    // The newest source keeps its own name; the older ones are folded into one entry that tells
    // how many they were.
    expect(figure.sourceIds).toContain(sourceIds.at(-1));
    expect(figure.sourceIds).toContainEqual(expect.stringMatching(/^earlier:\d+:/));
    expect(figure.sourceIds.length).toBeLessThanOrEqual(maxSources);
  }
});

test.each([
  ['4', '7', true],
  ['7', '4', false],
  [null, '4', false],
])('revision %j is followed by %j: %j', (before, after, expected) => {
  // Value and time are equal on both sides, so the revisions alone decide. With null on one side
  // the times are compared instead, and equal times are not newer.
  const observation = (sourceRevision: string | null) => ({ sourceRevision, value: 1, observedAt: LEDGER_TIME });
  expect(isNewer(observation(before), observation(after))).toBe(expected);
});

test("a task's entry stays valid with every observation, and an older total changes nothing", () => {
  let entry = ledgerRecord('task', { attempts: [ledgerAttempt('task', { endedAt: at(86_400 * 2) })] });
  // Each total has the same id and source, so it takes the place of the one before.
  const total = (revision: number): ExecutionMeasurement =>
    tokens('input', revision, {
      accounting: 'cumulative',
      sourceRevision: String(revision),
      observedAt: at(86_400 * 3),
    });
  // A hundred rounds are more than the number of metric events that an entry keeps, so the oldest
  // have to give way.
  for (let revision = 1; revision <= 100; revision += 1) {
    entry = appendTaskMetricMeasurement(entry, total(revision), { eventId: `e${revision}`, correlationId: null });
  }
  expect(isTaskLedgerRecord(JSON.parse(JSON.stringify(entry)))).toBe(true);
  expect(entry).toMatchObject({ metricRevision: 100, metricSummary: { tokens: { input: { value: 100 } } } });
  expect(entry.measurements).toHaveLength(1);
  expect(entry.events.at(-1)).toMatchObject({ eventId: 'e100', payload: { measurementId: 'm' } });
  expect(entry.events.length).toBeLessThan(100);
  // The very same object comes back, which shows that a late total adds no event and raises no
  // revision.
  expect(appendTaskMetricMeasurement(entry, total(5), { eventId: 'late', correlationId: null })).toBe(entry);
});
