/*
 * Exercises failure reports, file URIs, the testing foundation and the assistant built on it, with
 * no real agent or test runner. Fresh ports are made before each test around shared mocks, and
 * single tests replace the port they are about. The current origin is a variable that the ports
 * read at each call, so assigning another object makes a captured one stale. Counting calls of the
 * run, review and cancel mocks shows how far an operation got before it stopped.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { IdeRuntimeOrigin } from '#contracts/plugin-api/evidence/runtime-source.ts';
import { ideAssistantRevision } from '#contracts/plugin-api/agents/ide-assistants.ts';
import type { TestResultNode } from '#contracts/shared/developer/test/results.ts';
import { buildIdeTestingAssistant, type TestingAssistantPorts } from './testing-assistant.ts';
import { isIdeTestFailureReport } from './test-failure-report.ts';
import { relativeUri, TestingFoundation, type TestingFoundationPorts } from './testing-foundation.ts';

const ORIGIN: IdeRuntimeOrigin = {
  projectId: '/p',
  identity: 'ide-project:testing',
  revision: '1',
  frameId: null,
  documents: [],
};
const fact = { kind: 'output', path: 'a.test.ts', excerpt: 'x' };
/**
 * Has exactly the seven required members, which is why one more makes it invalid below.
 */
const report = {
  schema: 'ide.test-failure@1',
  runId: 'r',
  testId: 't',
  revision: '1',
  classification: 'code-defect',
  explanation: 'Off by one',
  facts: [fact],
};

// Each change is laid over the valid report, so a row differs from it only in the members it
// names.
test.each<[string, object, boolean]>([
  ['a whole one', {}, true],
  ['one without facts', { facts: [] }, false],
  ['one with an eighth member', { more: 1 }, false],
  ['an outdated expectation without a diff', { classification: 'outdated-expectation' }, false],
  ['one with a diff', { classification: 'outdated-expectation', facts: [{ ...fact, kind: 'diff' }] }, true],
  ['one about a file elsewhere', { facts: [{ ...fact, path: '../a.ts' }] }, false],
])('a failure report: %s', (_name, change, fits) => {
  expect(isIdeTestFailureReport({ ...report, ...change })).toBe(fits);
});

test('a file is found by its URI only inside the project', () => {
  expect(relativeUri('/p', 'file:///p/a%20b.ts', 'linux')).toBe('a b.ts');
  // The host belongs to the path here, as on a network share.
  expect(relativeUri('//host/p', 'file://host/p/a.ts', 'linux')).toBe('a.ts');
  // Drive and folder differ in case from the root, which win32 ignores.
  expect(relativeUri('C:\\P', 'file:///c:/p/a.ts', 'win32')).toBe('a.ts');
  expect(relativeUri('/p', 'file:///other/a.ts', 'linux')).toBeNull();
  expect(relativeUri('/p', 'https://p/a.ts', 'linux')).toBeNull();
});

let origin: IdeRuntimeOrigin;
let ports: TestingFoundationPorts;
/**
 * The path doubles as the run's id. The node helper is declared further down, which works because
 * it is only called when a run starts.
 */
const run = vi.fn(async (path: string) => ({ roots: [node('t', 'passed')], ref: { runId: path } }) as never);
const review = vi.fn(async () => 'applied');
const cancel = vi.fn(async () => undefined);
const node = (id: string, status: string): TestResultNode =>
  ({ id, kind: 'test', name: id, status, location: { path: 'a.test.ts', line: 1 }, children: [] }) as never;

beforeEach(() => {
  // Forgets the recorded calls but keeps the implementations given above, so call counts start at
  // zero in each test.
  vi.clearAllMocks();
  origin = ORIGIN;
  const files = ['a.test.ts', 'b.test.ts'].map((path) => ({ path, runner: 'vitest' }));
  ports = {
    origin: () => origin,
    // Compares by identity, so tests have to pass ORIGIN itself and not an equal copy.
    isLive: (captured) => captured === origin,
    tasks: {
      supported: () => true,
      approve: async () => true,
      launch: vi.fn(async () => ({ taskId: 't', result: Promise.resolve(report), cancel })),
    },
    // The path is absolute already, as cover hands it to the runner unchanged.
    preparedEdit: async () => ({ edit: {}, computedBaselines: [{ filePath: '/p/new.test.ts' }], label: 'AI' }),
    verification: async () => ({ status: 'passed', summary: '' }),
    review,
    workflow: {
      model: { paths: () => files, file: (path: string) => files.find((each) => each.path === path) } as never,
      runFileAndWait: run,
    },
    coverageForDocument: () => ({ state: 'current', lines: [{ line: 4, status: 'uncovered' }] }),
    choose: async () => 'affected',
    signal: new AbortController().signal,
    platform: 'linux',
  };
});

const signal = new AbortController().signal;

test('a fix is tried on the file that the report rests on, once it is applied', async () => {
  const foundation = new TestingFoundation(ports);
  await foundation.fix(report as never, ORIGIN, signal);
  // The report has only an output fact, so its file is taken as the fallback. The last argument is
  // the absent repeat configuration.
  expect(run).toHaveBeenCalledWith('/p/a.test.ts', null, signal, undefined);
  review.mockResolvedValueOnce('cancelled');
  await foundation.fix(report as never, ORIGIN, signal);
  // Still the one run from the first fix, since the second review did not end in an applied edit.
  expect(run).toHaveBeenCalledOnce();
});

test('a generated test is offered only when the host has checked it', async () => {
  const foundation = new TestingFoundation(ports);
  await foundation.cover('a.ts', ORIGIN, signal);
  expect(run).toHaveBeenCalledWith('/p/new.test.ts', null, signal);
  // The foundation keeps the ports object it was built with, so changed ports need a new
  // foundation.
  ports = { ...ports, verification: async () => ({ status: 'unverified', summary: '' }) };
  await expect(new TestingFoundation(ports).cover('a.ts', ORIGIN, signal)).rejects.toThrow(
    'ide_generated_test_unverified',
  );
  ports = { ...ports, coverageForDocument: () => null };
  await expect(new TestingFoundation(ports).cover('a.ts', ORIGIN, signal)).rejects.toThrow('ide_test_coverage_stale');
  // Only the first call got as far as the review; the unverified test and the missing coverage
  // both stopped earlier.
  expect(review).toHaveBeenCalledOnce();
});

test('a test is repeated with a seed, by runners that take one', async () => {
  const foundation = new TestingFoundation(ports);
  const repeated = await foundation.repeat(node('t', 'failed'), { seed: 7, parallelism: 2 }, ORIGIN, signal);
  // The node handed in had failed, so the passed outcome can only come from the new run.
  expect(repeated).toMatchObject({ seed: 7, parallelism: 2, outcome: 'passed', order: ['t'] });
  // Without a location there is no file to run, and the repetition is refused.
  const elsewhere = { ...node('t', 'failed'), location: null };
  await expect(foundation.repeat(elsewhere, { seed: 1, parallelism: 1 }, ORIGIN, signal)).rejects.toThrow(
    'ide_flaky_configuration_unavailable',
  );
});

test('files run one after another, until the project is another', async () => {
  // The project changes during the first file. That run still completes, and the check before the
  // second one refuses.
  run.mockImplementationOnce(async () => {
    origin = { ...ORIGIN, revision: '2' };
    return {} as never;
  });
  const scopes = [{ path: 'a.test.ts' }, { path: 'b.test.ts' }];
  await expect(new TestingFoundation(ports).runScopes(scopes, ORIGIN, signal)).rejects.toThrow(
    'ide_testing_source_stale',
  );
  expect(run).toHaveBeenCalledOnce();
});

test('an aborted call cancels its task', async () => {
  const stopped = new AbortController();
  // Aborts while the task is still being launched, before a listener exists. The ready result must
  // be dropped all the same, and the task cancelled exactly once.
  ports.tasks.launch = vi.fn(async () => {
    stopped.abort(new Error('given up'));
    return { taskId: 't', result: Promise.resolve(report), cancel };
  });
  await expect(new TestingFoundation(ports).fix(report as never, ORIGIN, stopped.signal)).rejects.toThrow('given up');
  expect(cancel).toHaveBeenCalledOnce();
});

test('a failure is explained by the newest run that has the test', async () => {
  // Both runs contain the test, so only their order decides which one is taken.
  const runs = ['old', 'new'].map((runId) => ({ ref: { runId }, scope: {}, roots: [node('t', 'failed')] }));
  const assistantPorts: TestingAssistantPorts = {
    foundation: new TestingFoundation(ports),
    changedFiles: () => [],
    history: () => runs as never,
    testFiles: () => [],
  };
  const surface = { attachAi: vi.fn() };
  const { assistant } = buildIdeTestingAssistant(assistantPorts, { testing: surface, peek: surface }, signal);
  // Run and revision must match what the assistant sent, or it would reject the answer. Naming the
  // new run thus proves which one was chosen.
  const answer = { ...report, runId: 'new', revision: ideAssistantRevision(ORIGIN) };
  // Takes effect although the foundation already exists, because it looks up launch on the same
  // tasks object at each call.
  ports.tasks.launch = vi.fn(async () => ({ taskId: 't', result: Promise.resolve(answer), cancel }));
  expect(await assistant.explain(runs[1]!.roots[0]!)).toEqual(answer);
});

test('the tests of a change are the changed ones and those that cover it', async () => {
  // A line hit twice in the changed file makes this test one that covers the change.
  const covering = {
    scope: { path: 'b.test.ts' },
    coverage: { report: { files: [{ path: 'a.ts', lines: [{ line: 1, hits: 2 }] }] } },
    roots: [],
  };
  // The latest run of the other test file has coverage, but none of a.ts, so it overrides the
  // earlier run that did.
  const elsewhere = { scope: { path: 'a.test.ts' }, coverage: { report: { files: [] } } };
  const assistantPorts: TestingAssistantPorts = {
    foundation: new TestingFoundation(ports),
    changedFiles: () => ['a.ts'],
    // It has covered the change before, and the other file no longer does.
    history: () => [{ ...covering, scope: { path: 'a.test.ts' } }, covering, { ...covering, ...elsewhere }] as never,
    testFiles: () => ports.workflow.model.paths(),
  };
  const surface = { attachAi: vi.fn() };
  const built = buildIdeTestingAssistant(assistantPorts, { testing: surface, peek: surface }, signal);
  await built.assistant.runAffected();
  // The dialog mock answers with the affected tests, so a run of a.test.ts would show up here.
  expect(run.mock.calls.map(([path]) => path)).toEqual(['/p/b.test.ts']);
  built.dispose();
  expect(surface.attachAi).toHaveBeenLastCalledWith(null);
  // Test files still exist, so it is the disposal alone that withdraws the offer.
  expect(built.assistant.enabled('affected')).toBe(false);
});
