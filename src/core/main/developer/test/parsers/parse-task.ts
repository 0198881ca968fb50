/** What goes to the thread that parses a test report, and what comes back. */
import type { TestPrepareCandidate } from '#contracts/shared/developer/test/requests.ts';
import type { TestAssertion, TestRunResult, TestStatus } from '#contracts/shared/developer/test/results.ts';
import type { TestRunRef, TestRunScope, TestSourceLocation } from '#contracts/shared/developer/test/runs.ts';
import type { JavaScriptTest } from '#core/shared/developer/test/javascript-tests.ts';
import type { XmlReports } from '../reports/report-sources.ts';

export interface ReportMetadata {
  readonly ref: TestRunRef;
  readonly scope: TestRunScope;
  readonly workspaceRoot: string;
  readonly moduleDir: string;
  readonly exitCode: number | null;
  readonly durationMs: number;
  readonly maxBytes: number;
  readonly candidates: readonly TestPrepareCandidate[];
  readonly declaredTests: readonly JavaScriptTest[];
  /** The tests of a whole Playwright project were listed, not run. */
  readonly listing: boolean;
  /** Explains an exit code that the report does not. */
  readonly outputTail: string;
}

export interface TestReportParseTask extends ReportMetadata {
  readonly payload: { readonly kind: 'bytes'; readonly bytes: Uint8Array } | XmlReports;
}

export interface ArtifactCandidate {
  readonly path: string;
  readonly name: string;
}

export interface ParsedReport {
  readonly result: TestRunResult;
  readonly attachments: readonly ArtifactCandidate[];
}

export type ReportParserAnswer = { readonly ok: true; readonly data: ParsedReport } | { readonly ok: false };

/** A test as a format's reader finds it. Its texts may be coloured, and of any length. */
export interface ReportedTest {
  /** Of its suites, then its own. */
  readonly titles: readonly string[];
  readonly status: TestStatus;
  readonly location: TestSourceLocation | null;
  readonly project?: string | undefined;
  readonly durationMs?: number | undefined;
  /** With its stack, if it has one. */
  readonly message?: string | undefined;
  readonly output?: string | undefined;
  readonly assertion?: TestAssertion | undefined;
  readonly flaky?: boolean | undefined;
}

export interface ReportedRun {
  readonly tests: readonly ReportedTest[];
  readonly attachments?: readonly ArtifactCandidate[];
  /** What the runner printed beside its tests, where the report has that. */
  readonly runnerText?: string;
  /** A file failed that only the runner's loose filter took along. */
  readonly exitExplained?: boolean;
}
