/** What a window asks of the host's test service, and what it answers. */
import {
  type Check,
  flag,
  guardOf,
  having,
  list,
  nullable,
  oneOf,
  optional,
  record,
  text,
  wholeNumber,
} from '../../channels/checks.ts';
import { workspaceRelativePath } from '../workspace-relative-path.ts';
import { COVERAGE_REPORT_FORMATS, type CoverageReport, type CoverageReportFormat } from './coverage-report.ts';
import {
  MAX_COVERAGE_SOURCE_PATHS,
  MAX_TEST_PREPARE_CANDIDATES,
  MAX_TEST_REPEAT_PARALLELISM,
  MAX_TEST_REPEAT_SEED,
  MAX_TEST_ROOT_CHARS,
} from './limits.ts';
import { playwrightRunOptions, type PlaywrightRunOptions } from './playwright-options.ts';
import {
  testRevision,
  testRunnerId,
  type TestRunnerId,
  type TestRunRef,
  testRunScope,
  type TestRunScope,
  testSelector,
} from './runs.ts';

export interface DiscoveredTestFile {
  readonly path: string;
  readonly runner: TestRunnerId;
}

export interface TestDocument {
  readonly source: string;
  /** "disk:" and the SHA-256 of the file's bytes. */
  readonly revision: string;
}

export interface TestProjectFacts {
  readonly vitestDeclared: boolean;
  readonly jestDeclared: boolean;
  /** Only when a manifest declares one of the three. */
  readonly playwrightDeclared?: boolean;
  /** Only for Java and Kotlin files. */
  readonly javaRunner?: 'junit-maven' | 'junit-gradle';
}

/** A test of the file. Runners that report no lines get them from here. */
export interface TestPrepareCandidate {
  readonly line: number;
  readonly selector: string;
}

export interface TestRepeatOptions {
  readonly seed: number;
  readonly parallelism: number;
}

export interface TestPrepareRequest {
  readonly workspaceRoot: string;
  readonly runGeneration: number;
  readonly revision: string;
  readonly runner: TestRunnerId;
  readonly scope: TestRunScope;
  readonly candidates: readonly TestPrepareCandidate[];
  readonly coverage?: boolean;
  readonly repeat?: TestRepeatOptions;
  readonly playwright?: PlaywrightRunOptions;
}

export interface PreparedTestAnswer {
  readonly ok: true;
  readonly label: string;
  /** Starts one process, once, in a terminal or debugger of the page that asked. */
  readonly testToken: string;
  readonly ref: TestRunRef;
  readonly scope: TestRunScope;
  readonly environmentGeneration: number;
  readonly candidates: readonly TestPrepareCandidate[];
}

export const TEST_PREPARE_FAILURE_CODES = [
  'test_workspace_unavailable',
  /** The runner's language has no selected toolchain. */
  'test_runtime_missing',
  /** The toolchain is there, but the runner is not installed. */
  'test_runner_missing',
  /** The file belongs to no Go module, package or build of its runner. */
  'test_project_missing',
  'test_document_stale',
  'test_document_unavailable',
  'test_environment_unavailable',
  /** The scope names no test that the runner could be asked for. */
  'test_plan_invalid',
  'test_coverage_unavailable',
  'test_trace_unavailable',
  'test_repeat_configuration_unavailable',
  'test_repeat_plan_invalid',
  'test_capacity_reached',
  'test_prepare_failed',
] as const;
export type TestPrepareFailureCode = (typeof TEST_PREPARE_FAILURE_CODES)[number];

export type TestPrepareAnswer =
  | PreparedTestAnswer
  | { readonly ok: false; readonly failureCode: TestPrepareFailureCode };

export interface TestCompletion {
  readonly exitCode: number | null;
  readonly durationMs: number;
  readonly outcome: 'exited' | 'cancelled' | 'start-failed';
}

export interface TestArtifactPreview {
  /** An image is a PNG when its name ends in ".png", else a JPEG. */
  readonly kind: 'text' | 'image';
  readonly name: string;
  readonly base64: string;
}

export type CoverageUnavailableReason =
  | 'test_workspace_unavailable'
  | 'test_coverage_temporary_directory_inside_project'
  | 'test_coverage_provider_missing'
  | 'test_coverage_unavailable_import_report'
  | 'test_runtime_missing';

export type CoverageAvailability =
  | { readonly available: true; readonly reason?: undefined }
  | { readonly available: false; readonly reason: CoverageUnavailableReason };

export interface CoverageImportRequest {
  readonly workspaceRoot: string;
  readonly path: string;
  readonly format: CoverageReportFormat;
  /** The files of which the caller wants to know whether the report still describes them. */
  readonly sourcePaths: readonly string[];
}

export type CoverageImportFailureCode =
  | 'coverage_no_workspace'
  | 'coverage_import_busy'
  | 'coverage_not_authorized'
  | 'coverage_report_too_large'
  | 'coverage_report_unreadable'
  | 'coverage_report_invalid'
  | 'coverage_report_failed';

export type CoverageImportAnswer =
  | { readonly ok: true; readonly report: CoverageReport; readonly currentFiles: readonly number[] }
  | { readonly ok: false; readonly failureCode: CoverageImportFailureCode; readonly message: string };

export const testWorkspaceRoot = text({ max: MAX_TEST_ROOT_CHARS });

export const testRepeatOptions: Check<TestRepeatOptions> = record({
  seed: wholeNumber({ min: 1, max: MAX_TEST_REPEAT_SEED }),
  parallelism: wholeNumber({ min: 1, max: MAX_TEST_REPEAT_PARALLELISM }),
});

function optionsFitTheRunner({ runner, repeat, playwright }: TestPrepareRequest): boolean {
  return (!playwright || runner === 'playwright') && (!repeat || runner === 'vitest' || runner === 'go-test');
}

export const testPrepareRequest: Check<TestPrepareRequest> = having(
  record({
    workspaceRoot: testWorkspaceRoot,
    runGeneration: wholeNumber({ min: 0 }),
    revision: testRevision,
    runner: testRunnerId,
    scope: testRunScope,
    candidates: list(record({ line: wholeNumber({ min: 1 }), selector: testSelector }), MAX_TEST_PREPARE_CANDIDATES),
    coverage: optional(flag),
    repeat: optional(testRepeatOptions),
    playwright: optional(playwrightRunOptions),
  }),
  optionsFitTheRunner,
  'has options of another runner',
);

export const testCompletion: Check<TestCompletion> = record({
  exitCode: nullable(wholeNumber()),
  durationMs: wholeNumber({ min: 0 }),
  outcome: oneOf('exited', 'cancelled', 'start-failed'),
});

export const coverageImportRequest: Check<CoverageImportRequest> = record({
  workspaceRoot: testWorkspaceRoot,
  path: workspaceRelativePath,
  format: oneOf(...COVERAGE_REPORT_FORMATS),
  sourcePaths: having(
    list(workspaceRelativePath, MAX_COVERAGE_SOURCE_PATHS),
    (paths) => new Set(paths.map((path) => path.replaceAll('\\', '/'))).size === paths.length,
    'must be distinct',
  ),
});

export const isTestPrepareRequestWire = guardOf(testPrepareRequest);
