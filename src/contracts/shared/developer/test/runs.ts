/** What names a test run, and the plan that the host makes for it. */
import {
  type Check,
  either,
  guardOf,
  having,
  list,
  nullable,
  oneOf,
  record,
  text,
  wholeNumber,
} from '../../channels/checks.ts';
import type { EnvironmentLanguage } from '../environment.ts';
import { isExactArgToken } from '../launch-rules.ts';
import { MAX_RUN_ARGS } from '../run-limits.ts';
import { isWorkspaceRelativePath, workspaceRelativePath } from '../workspace-relative-path.ts';
import {
  MAX_TEST_EXECUTABLE_CHARS,
  MAX_TEST_REPORT_BYTES,
  MAX_TEST_REVISION_CHARS,
  MAX_TEST_RUN_ID_CHARS,
  MAX_TEST_SELECTOR_CHARS,
  MAX_TEST_WORKSPACE_ID_CHARS,
  TEST_WORKFLOW_CONTRACT_VERSION,
} from './limits.ts';

const RUNNER_LANGUAGES = {
  'go-test': 'go',
  vitest: 'node',
  jest: 'node',
  pytest: 'python',
  playwright: 'node',
  'junit-gradle': 'java',
  'junit-maven': 'java',
  'dotnet-test': 'dotnet',
  phpunit: 'php',
  ctest: 'cmake',
} as const;

export type TestRunnerId = keyof typeof RUNNER_LANGUAGES;
export type JavaScriptTestRunner = 'vitest' | 'jest' | 'playwright';
export const TEST_RUNNER_IDS = Object.keys(RUNNER_LANGUAGES) as readonly TestRunnerId[];

export const TEST_REPORT_FORMATS = [
  'go-test-json',
  'vitest-json',
  'jest-json',
  'junit-xml',
  'playwright-json',
  'trx',
] as const;
export type TestReportFormat = (typeof TEST_REPORT_FORMATS)[number];

/** Every test of one file, or one test of it. */
export type TestRunScope =
  | { readonly kind: 'file'; readonly path: string; readonly selector: null }
  | { readonly kind: 'node'; readonly path: string; readonly selector: string };

/** The identity of one prepared run; its result repeats it. */
export interface TestRunRef {
  readonly runId: string;
  readonly runner: TestRunnerId;
  readonly workspaceId: string;
  readonly generation: number;
  readonly revision: string;
}

export interface TestSourceLocation {
  readonly path: string;
  /** From 1; null when the report gives none. */
  readonly line: number | null;
}

export interface TestProcessPlan {
  readonly command: string;
  readonly args: readonly string[];
  /** Relative to the root, which is the empty text. */
  readonly cwd: string;
}

export type TestReportPlan = {
  readonly format: TestReportFormat;
  readonly producer: 'test-process';
  readonly maxBytes: number;
} & ({ readonly kind: 'artifact' } | { readonly kind: 'stream'; readonly source: 'stdout' });

export interface TestRunPlan {
  readonly contractVersion: typeof TEST_WORKFLOW_CONTRACT_VERSION;
  readonly ref: TestRunRef;
  readonly scope: TestRunScope;
  readonly process: TestProcessPlan;
  readonly report: TestReportPlan;
}

export const testRunnerId = oneOf(...TEST_RUNNER_IDS);
export const testSelector = text({ min: 1, max: MAX_TEST_SELECTOR_CHARS });
export const testRevision = text({ min: 1, max: MAX_TEST_REVISION_CHARS });

export const testRunScope: Check<TestRunScope> = either(
  record({ kind: oneOf('file'), path: workspaceRelativePath, selector: oneOf(null) }),
  record({ kind: oneOf('node'), path: workspaceRelativePath, selector: testSelector }),
);

export const testRunRef: Check<TestRunRef> = record({
  runId: text({ min: 1, max: MAX_TEST_RUN_ID_CHARS }),
  runner: testRunnerId,
  workspaceId: text({ min: 1, max: MAX_TEST_WORKSPACE_ID_CHARS }),
  generation: wholeNumber({ min: 0 }),
  revision: testRevision,
});

export const testSourceLocation: Check<TestSourceLocation> = record({
  path: workspaceRelativePath,
  line: nullable(wholeNumber({ min: 1 })),
});

const processPlan: Check<TestProcessPlan> = record({
  command: text({ min: 1, max: MAX_TEST_EXECUTABLE_CHARS }),
  args: list(having(text(), isExactArgToken, 'must be an argument'), MAX_RUN_ARGS),
  cwd: either(oneOf(''), workspaceRelativePath),
});

const everyReport = {
  format: oneOf(...TEST_REPORT_FORMATS),
  producer: oneOf('test-process'),
  maxBytes: wholeNumber({ min: 1, max: MAX_TEST_REPORT_BYTES }),
};
const reportPlan: Check<TestReportPlan> = either(
  record({ ...everyReport, kind: oneOf('artifact') }),
  record({ ...everyReport, kind: oneOf('stream'), source: oneOf('stdout') }),
);

const runPlan: Check<TestRunPlan> = record({
  contractVersion: oneOf(TEST_WORKFLOW_CONTRACT_VERSION),
  ref: testRunRef,
  scope: testRunScope,
  process: processPlan,
  report: reportPlan,
});

export const isTestRunScope = guardOf(testRunScope);
export const isTestRunRef = guardOf(testRunRef);
export const isTestSourceLocation = guardOf(testSourceLocation);
export const isTestRunPlan = guardOf(runPlan);

/** The toolchain that a runner needs. Nobody selects one for "cmake": its programs come from the search path. */
export function runnerLanguage(runner: TestRunnerId): EnvironmentLanguage | 'cmake' {
  return RUNNER_LANGUAGES[runner];
}

/** Null as a whole when the path leaves the workspace or the line is none that a file has. */
export function normalizeTestSourceLocation(reportedPath: unknown, reportedLine: unknown): TestSourceLocation | null {
  if (typeof reportedPath !== 'string') return null;
  const path = reportedPath.replaceAll('\\', '/').replace(/^(?:\.\/)+/, '');
  const location = { path, line: reportedLine };
  return isWorkspaceRelativePath(path) && isTestSourceLocation(location) ? location : null;
}

export function sameTestRef(left: TestRunRef, right: TestRunRef): boolean {
  return (
    left.runId === right.runId &&
    left.runner === right.runner &&
    left.workspaceId === right.workspaceId &&
    left.generation === right.generation &&
    left.revision === right.revision
  );
}

export function sameTestScope(left: TestRunScope, right: TestRunScope): boolean {
  return left.kind === right.kind && left.path === right.path && left.selector === right.selector;
}
