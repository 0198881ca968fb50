/** The one record that every reader of a test run gets. */
import type { CoverageReport } from './coverage-report.ts';
import type { TEST_WORKFLOW_CONTRACT_VERSION } from './limits.ts';
import type { TestRunRef, TestRunScope, TestSourceLocation } from './runs.ts';

export const TEST_STATUSES = ['passed', 'failed', 'skipped', 'errored'] as const;
/** "parse-limited": the run ended, but left no report that could be used. */
export const TEST_RUN_OUTCOMES = ['completed', 'cancelled', 'start-failed', 'parse-limited'] as const;

export type TestStatus = (typeof TEST_STATUSES)[number];
export type TestRunOutcome = (typeof TEST_RUN_OUTCOMES)[number];
/** Of tests; suites don't count. */
export type TestCounts = Readonly<Record<TestStatus, number>>;

export interface TestStackFrame {
  readonly text: string;
  readonly location?: TestSourceLocation;
}

export interface TestAssertion {
  readonly expected: string;
  readonly actual: string;
}

export interface TestResultNode {
  /** Unique in its run, and the same for the same test in the next one. */
  readonly id: string;
  readonly kind: 'suite' | 'test';
  readonly name: string;
  readonly status: TestStatus;
  readonly location: TestSourceLocation | null;
  readonly durationMs: number | null;
  readonly message?: string;
  readonly output?: string;
  readonly assertion?: TestAssertion;
  readonly stack?: readonly TestStackFrame[];
  readonly flaky?: boolean;
  readonly children: readonly TestResultNode[];
}

/** A file that outlives its run. A trace opens in the trace viewer; the others have a preview. */
export interface TestArtifact {
  readonly id: string;
  readonly kind: 'trace' | 'image' | 'text';
  readonly name: string;
}

export interface TestRunCoverage {
  readonly report: CoverageReport;
  /** Ascending indexes into `report.files`: the files not changed since the report was written. */
  readonly currentFiles: readonly number[];
}

export interface TestRunResult {
  readonly contractVersion: typeof TEST_WORKFLOW_CONTRACT_VERSION;
  readonly ref: TestRunRef;
  readonly scope: TestRunScope;
  readonly outcome: TestRunOutcome;
  readonly exitCode: number | null;
  readonly durationMs: number;
  readonly counts: TestCounts;
  readonly roots: readonly TestResultNode[];
  /** Only for Playwright's tools and listings. That of a listing begins with "Collected". */
  readonly note?: string;
  readonly artifacts?: readonly TestArtifact[];
  readonly coverage?: TestRunCoverage;
}
