/** From a request to the exact launch of its runner. */
import { randomUUID } from 'node:crypto';
import path from 'node:path';
import type { EnvironmentBindingRef } from '#contracts/shared/developer/environment.ts';
import { MAX_TEST_PREPARE_CANDIDATES } from '#contracts/shared/developer/test/limits.ts';
import {
  TEST_PREPARE_FAILURE_CODES,
  type TestPrepareFailureCode,
  type TestPrepareRequest,
} from '#contracts/shared/developer/test/requests.ts';
import { runnerLanguage, type TestRunPlan, type TestRunRef } from '#contracts/shared/developer/test/runs.ts';
import { goCandidates } from '#core/shared/developer/test/go-candidates.ts';
import { type JavaScriptTest, javascriptTests } from '#core/shared/developer/test/javascript-tests.ts';
import { workspaceKey } from '#core/shared/platform/workspace-identifier.ts';
import { errorCode } from '../../filesystem/file-errors.ts';
import type { Variables } from '../environment/contract.ts';
import { prepareBuildToolRun } from './adapters/build-tools.ts';
import { prepareGoTestRun } from './adapters/go.ts';
import { applyIdeTestRepeat } from './adapters/ide-test-repeat.ts';
import { prepareJestRun, prepareVitestRun } from './adapters/javascript.ts';
import { preparePlaywrightRun } from './adapters/playwright.ts';
import { preparePytestRun } from './adapters/pytest.ts';
import {
  resolveGoTestRunner,
  resolveProjectJavaScriptTestRunner,
  resolvePytestRunner,
  type UnavailableRunner,
} from './adapters/runner-probes.ts';
import { withCoverage } from './adapters/run-coverage.ts';
import {
  assertTestDocumentCurrent,
  authorizerOf,
  goModule,
  readTestDocument,
  runnerDirectory,
} from './adapters/test-adapter-plan.ts';
import type { PlannedTest, TestServicePorts } from './contract.ts';
import { ArtifactReportSource, BoundedReportStream, type ReportSource } from './reports/report-sources.ts';

export interface PlanningContext {
  readonly ports: TestServicePorts;
  readonly root: string;
  /** The run's report directory. */
  readonly directory: string;
  readonly signal: AbortSignal;
  readonly resolvePlaywrightArtifact: (root: string, traceRef: string) => string | null;
}

/**
 * What the runner branches share once the request is settled. Its `request` is the private copy
 * from `withDocument`, with the candidates replaced for Go, and not what the caller passed.
 */
interface Run extends PlanningContext {
  readonly request: TestPrepareRequest;
  readonly ref: TestRunRef;
  readonly bindingRef: EnvironmentBindingRef | null;
  readonly environment: Variables;
  readonly reportPath: string;
  readonly tests: readonly JavaScriptTest[];
}

/**
 * Keys are error codes or whole messages. `too many live tests` is the exact message of
 * `PreparedTests.store`, and `VORN_TEST_WORKSPACE_DETACHED` is a code from there, so a new wording
 * in that place loses its entry here.
 */
const CODES_OF_FAILURES: Readonly<Record<string, TestPrepareFailureCode>> = {
  playwright_unavailable: 'test_runner_missing',
  playwright_trace_unavailable: 'test_trace_unavailable',
  'too many live tests': 'test_capacity_reached',
  VORN_TEST_WORKSPACE_DETACHED: 'test_workspace_unavailable',
};

/**
 * An error is known by its code or, without one, by its message, so `ready` can throw a plain
 * Error that says `test_runner_missing`. The contract's own codes are tried first, then the table,
 * then the `VORN_ENV_` prefix. What none of them knows is logged and gets a general code.
 */
export function failureCodeOf(error: unknown): TestPrepareFailureCode {
  const name = errorCode(error) ?? (error instanceof Error ? error.message : '');
  const known = TEST_PREPARE_FAILURE_CODES.find((code) => code === name) ?? CODES_OF_FAILURES[name];
  if (known) return known;
  if (name.startsWith('VORN_ENV_')) return 'test_environment_unavailable';
  console.warn('[dev-test] a run could not be prepared:', error);
  return error instanceof TypeError ? 'test_plan_invalid' : 'test_prepare_failed';
}

/**
 * The document is checked before any toolchain or environment is asked for, so a stale request
 * ends early. Any step may throw, and `failureCodeOf` can turn the error into a code. The result
 * carries the settled request, not `given`.
 */
export async function planTest(context: PlanningContext, given: TestPrepareRequest): Promise<PlannedTest> {
  const { ports, root, directory } = context;
  const { request, sourceRevision } = await withDocument(context, given);
  const { runner, revision } = request;
  const tests = await declaredTests(context, request);
  const toolchains = await ports.toolchains(root);
  const language = runnerLanguage(runner);
  // CTest needs no binding, and `runnerPlan` returns for it before it looks at one. For any other
  // runner a null here ends in `test_runtime_missing`.
  const bindingRef = language === 'cmake' ? null : toolchains.bindingRef(language);
  const workspaceId = workspaceKey(root, process.platform);
  // `revision` is the one the request named. For Go, `sourceRevision` is that of the text whose
  // tests were listed, which is read in a separate step.
  const ref = { runId: randomUUID(), runner, workspaceId, generation: request.runGeneration, revision };
  const environment = await ports.environment(root);
  const reportPath = path.join(directory, language === 'node' ? 'report.json' : 'report.xml');

  let plan = await runnerPlan({ ...context, request, ref, bindingRef, environment, reportPath, tests });
  // Each step takes the plan that the former returned, so a repeat is applied to a launch that
  // already has its coverage.
  if (request.coverage) plan = withCoverage(plan, directory);
  if (request.repeat) plan = applyIdeTestRepeat(plan, request.repeat);
  // Taken only after both changes, so that the source fits the plan as it will run.
  const { kind, format, maxBytes } = plan.report;
  const source =
    kind === 'stream' ? new BoundedReportStream(format, maxBytes) : new ArtifactReportSource(reportPath, maxBytes);
  return {
    request,
    sourceRevision,
    declaredTests: tests,
    bindingRef,
    plan,
    environment: testRunEnvironment(environment, request, source, directory),
    environmentGeneration: toolchains.generation,
    source,
    moduleDir: plan.process.cwd,
  };
}

/** A private copy of the request. Go can't be told to run a file, so its tests are read from the disk. */
async function withDocument({ ports, root }: PlanningContext, given: TestPrepareRequest) {
  const request = structuredClone(given);
  const authorize = authorizerOf(ports, root);
  try {
    await assertTestDocumentCurrent(root, request.scope.path, authorize, request.revision);
    if (request.runner !== 'go-test') return { request, sourceRevision: request.revision };
    const { source, revision } = await readTestDocument(root, request.scope.path, authorize);
    // A lone CR, a lone LF and a CRLF each end one line, so `a\r\nb` is two lines and the numbers
    // stay right. One test over the limit is kept, so that a list cut here can still be told from
    // one that just fits.
    const tests = goCandidates(source.split(/\r\n?|\n/)).slice(0, MAX_TEST_PREPARE_CANDIDATES + 1);
    const candidates = tests.map(({ startLine, selector }) => ({ line: startLine, selector }));
    return { request: { ...request, candidates }, sourceRevision: revision };
  } catch (error) {
    // A stale document keeps its own code. Every other failure, in reading or in finding the
    // tests, becomes `test_document_unavailable` with the first error as its cause.
    throw errorCode(error) === 'test_document_stale' ? error : new Error('test_document_unavailable', { cause: error });
  }
}

/** Read from the disk, for that is what runs. A file that is too long to be read still runs, by plain names. */
async function declaredTests({ ports, root }: PlanningContext, { runner, scope }: TestPrepareRequest) {
  if (runnerLanguage(runner) !== 'node') return [];
  // Whatever stops this read leaves an empty list and not a failed plan, as `withDocument` has
  // already refused a stale document.
  const document = await readTestDocument(root, scope.path, authorizerOf(ports, root)).catch(() => null);
  return document ? javascriptTests(document.source) : [];
}

/**
 * Turns a probe's refusal into an error that `failureCodeOf` can name: a reason that ends in
 * `-missing` means there is no runner, and any other reason blames the environment.
 */
function ready<Runner extends { readonly kind: 'ready' }>(runner: Runner | UnavailableRunner): Runner {
  if (runner.kind === 'ready') return runner;
  throw new Error(runner.reason.endsWith('-missing') ? 'test_runner_missing' : 'test_environment_unavailable');
}

/**
 * The order of the branches matters. CTest goes first, as it has no binding; pytest and Go follow
 * with probes of their own; the build tools take every id that is left except the three JavaScript
 * runners, which alone need a package directory.
 */
async function runnerPlan(run: Run): Promise<TestRunPlan> {
  const { ports, root, request, bindingRef } = run;
  const { runner: id, scope } = request;
  const input = { ...run, scope, authorize: authorizerOf(ports, root) };
  if (id === 'ctest') return await prepareBuildToolRun(id, { ...input, executablePath: '' });
  if (!bindingRef) throw new Error('test_runtime_missing');
  const probe = { ...input, bindingRef, resolveBinding: ports.resolveBinding, exec: ports.exec, workspaceRoot: root };

  if (id === 'pytest') return preparePytestRun({ ...input, runner: ready(await resolvePytestRunner(probe)) }).plan;
  if (id === 'go-test') {
    const moduleDir = goModule(ports, root, scope.path);
    if (moduleDir === null) throw new Error('test_project_missing');
    // For Go these are the tests that `withDocument` read from the disk, not the ones the caller
    // sent.
    const fileTests = request.candidates.map(({ selector }) => selector);
    return prepareGoTestRun({ ...input, moduleDir, fileTests, runner: ready(await resolveGoTestRunner(probe)) }).plan;
  }
  if (id !== 'vitest' && id !== 'jest' && id !== 'playwright') {
    // The binding's fields are spread last, so they win over fields of the same name in `input`.
    return await prepareBuildToolRun(id, { ...input, ...(await ports.resolveBinding(bindingRef)) });
  }

  const packageDir = await runnerDirectory(ports, root, scope.path, id);
  if (packageDir === null) throw new Error('test_project_missing');
  if (id === 'playwright') {
    // Playwright gets the run's resolver with its ports, since a request to view a trace names it
    // by a reference and not by a path.
    const withTraces = { ...ports, resolvePlaywrightArtifact: run.resolvePlaywrightArtifact };
    return await preparePlaywrightRun({ ...run, bindingRef, ports: withTraces }, packageDir);
  }
  // The runner's id serves as the package name too, which holds for `vitest` and `jest`. A new id
  // would have to match its npm package.
  const runner = ready(await resolveProjectJavaScriptTestRunner({ ...probe, packageDir, packageName: id }));
  return (id === 'vitest' ? prepareVitestRun : prepareJestRun)({ ...input, packageDir, runner }).plan;
}

/**
 * Adds to the base variables and wins over them. Playwright is told of a file only if the report
 * is read from one, and coverage.py keeps its data in the run's directory instead of the working
 * directory. A condition that is false spreads nothing.
 */
function testRunEnvironment(
  base: Variables,
  request: TestPrepareRequest,
  source: ReportSource,
  directory: string,
): Variables {
  const { runner, coverage } = request;
  return Object.freeze({
    ...base,
    ...(runner === 'playwright' && source.kind === 'artifact' && { PLAYWRIGHT_JSON_OUTPUT_FILE: source.path }),
    ...(runner === 'pytest' && coverage && { COVERAGE_FILE: path.join(directory, '.coverage') }),
  });
}
