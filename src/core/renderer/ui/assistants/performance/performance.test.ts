import { beforeEach, expect, test, vi } from 'vitest';
import { assessIdeBenchmark } from '#contracts/shared/ai-tasks/ide/benchmark.ts';
import type { HeapProfile } from '#core/shared/developer/insights/profile-document.ts';
import { IdePerformanceAssistant } from './performance-assistant.ts';
import { grownHeapRetainingPaths, performanceRegressions } from './profile-facts.ts';

const row = (name: string, line: number, total: number) => ({ name, file: 'a.ts', line, self: total, total, share: 0 });
const fact = (...functions: ReturnType<typeof row>[]) => ({
  schemaVersion: 1 as const,
  projectId: '/p',
  configurationId: 'c'.repeat(64),
  gitRevision: 'a'.repeat(40),
  artifactRevision: 'b'.repeat(64),
  unit: 'ms',
  total: 1,
  truncated: false,
  functions,
});

test('a function is compared with its own past, whatever else has its name', () => {
  const names = (before: ReturnType<typeof fact>, after: ReturnType<typeof fact>) =>
    performanceRegressions(before, after).map(({ after: { name, line }, increasePercent }) => [
      name,
      line,
      increasePercent,
    ]);
  expect(
    names(fact(row('a', 1, 10), row('b', 2, 0), row('c', 3, 5)), fact(row('a', 9, 15), row('b', 2, 5), row('c', 3, 5))),
  ).toEqual([['a', 9, 50]]);
  const twice = fact(row('a', 1, 10), row('a', 2, 10));
  expect(names(twice, fact(row('a', 1, 20), row('a', 2, 15)))).toEqual([
    ['a', 1, 100],
    ['a', 2, 50],
  ]);
  expect(names(fact(row('a', 1, 10), row('a', 1, 10)), fact(row('a', 1, 20)))).toEqual([]);
  expect(() => names({ ...twice, unit: 'bytes' }, twice)).toThrow('belongs to another configuration');
});

const heap = (...nodes: [number, number | null][]): HeapProfile => ({
  kind: 'heap',
  retention: 'strong-edges',
  nodes: nodes.map(([id, parent]) => ({ id, name: `n${id}`, shallow: 1, retained: 1, parent })),
  constructors: [
    { name: 'A', count: nodes.length, shallow: 1, retained: nodes.length, nodeIds: nodes.map(([id]) => id) },
  ],
});

test('what has grown is followed to its root, and no further than once around', () => {
  const before = heap([1, null]);
  expect(grownHeapRetainingPaths(before, heap([1, null], [2, 1], [3, null], [4, 5], [5, 4]))).toMatchObject([
    { nodeId: 2, path: [{ id: 1 }, { id: 2 }] },
    { nodeId: 4, path: [{ id: 5 }, { id: 4 }] },
    { nodeId: 5, path: [{ id: 4 }, { id: 5 }] },
  ]);
  expect(() => grownHeapRetainingPaths({ ...before, retention: 'allocation-stack' }, before)).toThrow(
    'strong retaining edges',
  );
});

const digest = `sha256:${'a'.repeat(64)}`;
const ids = (side: string) => ['1', '2', '3', '4'].map((id) => side + id);
const generation = (subject: 'baseline' | 'candidate') => ({
  generationId: subject,
  digest,
  treeDigest: digest,
  subject,
});
const benchmark = (after: readonly number[], tests = 'passed') => ({
  assessment: assessIdeBenchmark([5, 6, 7, 8], after),
  beforeRunIds: ids('b'),
  afterRunIds: ids('a'),
  tests,
  generationProofs: [generation('baseline'), generation('candidate')],
});

let current: boolean;
let result: unknown;
let measured: unknown;
let assistant: IdePerformanceAssistant;
const review = vi.fn(async () => undefined);
const cancel = vi.fn(async () => undefined);

beforeEach(() => {
  vi.clearAllMocks();
  current = true;
  result = { explanation: 'It loops', frameIndexes: [1], retainingNodeIds: [] };
  assistant = new IdePerformanceAssistant({
    supported: () => true,
    current: () => current,
    baseline: async () => fact(row('a', 1, 1)),
    saveBaseline: async () => undefined,
    gitChanges: async () => [],
    launch: async () => ({ taskId: 't', result: Promise.resolve(result), cancel }),
    optimize: async () => measured,
    review,
    changed: () => undefined,
  });
});

const many = fact(...Array.from({ length: 30 }, (_, index) => row(`f${index}`, index, 30 - index)));

test('a report may point only at what was sent', async () => {
  await assistant.explain(many, 20);
  expect(assistant.card).toMatchObject({ taskId: 't', stale: false });
  result = { explanation: 'x', frameIndexes: [20], retainingNodeIds: [] };
  await assistant.explain(many, 20);
  await expect(assistant.explain(many)).rejects.toThrow('uncaptured evidence');
  await expect(assistant.explain(many, 99)).rejects.toThrow('frame is unavailable');
  current = false;
  assistant.refresh();
  expect(assistant.card?.stale).toBe(true);
  await expect(assistant.explain(many)).rejects.toThrow('revision changed');
});

test.each([
  ['a faster change is offered', benchmark([1, 2, 3, 4]), 1],
  ['a slower one is shown, and not offered', benchmark([5, 6, 7, 9]), 0],
  ['nor is one that breaks the tests', benchmark([1, 2, 3, 4], 'failed'), 0],
])('%s', async (_name, verification, reviews) => {
  measured = verification;
  await assistant.optimize(many, 0);
  expect(assistant.benchmark).toBe(verification);
  expect(review).toHaveBeenCalledTimes(reviews);
});
