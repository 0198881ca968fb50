import { expect, test } from 'vitest';
import { finishSteps } from '#core/shared/lifecycle/steps.ts';
import { coverageReportValidation } from './coverage-report.ts';
import { isIdeGeneratedTest, isIdeGeneratedTestEvidence } from './generated-test.ts';
import { IDE_TESTING_LIMITS } from './limits.ts';
import { isTestPrepareRequestWire } from './requests.ts';
import { sealedTestRunResult, testRunResultValidation } from './result-validation.ts';
import { normalizeTestSourceLocation } from './runs.ts';
import { sealReportRecord } from './sealing.ts';

const scope = { kind: 'file', path: 'a.ts', selector: null };
const file = (...lines: number[]) => ({ path: 'a.ts', lines: lines.map((line) => ({ line, hits: 1 })) });
const coverage = (rest = {}) => ({
  contractVersion: 1,
  format: 'lcov',
  runId: 'r',
  revision: '1',
  files: [file(1, 2)],
  summary: { files: 1, instrumentedLines: 2, coveredLines: 2 },
  truncated: false,
  ...rest,
});
const node = (rest = {}) => ({
  id: 'a',
  kind: 'test',
  name: 'a',
  status: 'passed',
  location: null,
  durationMs: null,
  children: [],
  ...rest,
});
const result = (rest = {}) => ({
  contractVersion: 1,
  ref: { runId: 'r', runner: 'jest', workspaceId: 'w', generation: 0, revision: '1' },
  scope: { ...scope },
  outcome: 'completed',
  exitCode: 0,
  durationMs: 1,
  counts: { passed: 1, failed: 0, skipped: 0, errored: 0 },
  roots: [node()],
  coverage: { report: coverage(), currentFiles: [0] },
  ...rest,
});

test.for([
  [{}, true],
  [{ debug: true }, false],
  [{ scope: { ...scope, selector: '' } }, false],
  [{ repeat: { seed: 1, parallelism: 1 } }, false],
  [{ playwright: { mode: 'trace', trace: 'a.ZIP' } }, true],
  [{ playwright: { mode: 'trace' } }, false],
  [{ playwright: { mode: 'codegen', url: 'http://me:secret@localhost/' } }, false],
  [{ playwright: { mode: 'codegen', url: 'file:///etc/passwd' } }, false],
  [{ runner: 'jest', playwright: { mode: 'run' } }, false],
] as const)('a request with %j', ([rest, isValid]) => {
  const request = { workspaceRoot: '/w', runGeneration: 0, revision: '1', runner: 'playwright', scope, candidates: [] };
  expect(isTestPrepareRequestWire({ ...request, ...rest })).toBe(isValid);
});

test('a location is normalized or lost as a whole', () => {
  expect(normalizeTestSourceLocation('.\\./a\\b.ts', 3)).toEqual({ path: 'a/b.ts', line: 3 });
  expect([normalizeTestSourceLocation('../a', 1), normalizeTestSourceLocation('a', 0)]).toEqual([null, null]);
});

test.for([
  { truncated: true },
  { files: [file(1), file(2)] },
  { files: [file(3, 3)] },
  { files: Object.defineProperty([], 0, { get: () => file(1) }) },
])('coverage with %j is refused', (rest) => {
  expect(finishSteps(coverageReportValidation(coverage(rest), true))).toBe(false);
});

test.for([
  { roots: [node(), node()] },
  { roots: [node({ children: [node({ id: 'b' })] })] },
  { roots: [node({ stack: [{ text: '', location: { path: '/etc/passwd', line: 1 } }] })] },
  { coverage: { report: coverage(), currentFiles: [1] } },
])('a result with %j is refused', (rest) => {
  const value = result(rest);
  expect([finishSteps(testRunResultValidation(value, true)), sealedTestRunResult(value)]).toEqual([false, null]);
});

test.for([
  ['a hook of the language', { then: 1 }],
  ['a computed member', { get line() { return 1; } }], // prettier-ignore
  ['an inherited optional member', {}, 'toString'],
  ['no room for an optional member', Object.freeze({}), 'message'],
  ['a class of its own', new Date()],
] as const)('a record with %s can’t be sealed', ([, value, ...optional]) => {
  expect(sealReportRecord(value, optional)).toBe(false);
});

test('a sealed result is read-only to its leaves, and still valid', () => {
  const value = result();
  expect([finishSteps(testRunResultValidation(value, true)), finishSteps(testRunResultValidation(value))]).toEqual([
    true,
    true,
  ]);
  expect(sealedTestRunResult(value)).toBe(value);
  expect([value.roots, value.roots[0], value.coverage.report.files[0]?.lines[0]].every(Object.isFrozen)).toBe(true);
});

test('a generated test is bounded in bytes and names distinct lines', () => {
  const generated = {
    schema: 'ide.generated-test@1',
    id: 'a',
    revision: '1',
    testPath: 'a.test.ts',
    runner: 'jest',
    source: '',
    selector: 'a',
    target: { path: 'a.ts', uncoveredLines: [1] },
    style: { referencePath: 'b.test.ts', fixtureNames: [], naming: 'plain' },
  };
  const changes = [
    {},
    { source: 'я'.repeat(IDE_TESTING_LIMITS.generatedBytes / 2 + 1) },
    { target: { path: 'a.ts', uncoveredLines: [1, 1] } },
  ];
  expect(changes.map((change) => isIdeGeneratedTest({ ...generated, ...change }))).toEqual([true, false, false]);
});

test.each<[object, boolean]>([
  [{}, true],
  [{ before: null }, true],
  [{ accepted: false, after: null }, true],
  [{ accepted: false }, false],
  [{ after: null }, false],
  [{ mutationsCaught: 0 }, false],
  [{ mutationsCaught: 3 }, false],
  [{ coveredLinesAdded: [] }, false],
  [{ coveredLinesAdded: [1, 1] }, false],
])('the evidence for a generated test bears out its verdict: %j', (change, fits) => {
  const evidence = {
    schema: 'ide.generated-test-evidence@1',
    id: 'a',
    accepted: true,
    reason: 'Covers a line',
    coveredLinesAdded: [1],
    mutationsCaught: 1,
    mutationsTotal: 2,
    revision: '1',
    testPath: 'a.test.ts',
    before: '',
    after: 'test',
  };
  expect(isIdeGeneratedTestEvidence({ ...evidence, ...change })).toBe(fits);
});
