/** What the window's test views know of runs, of the project's tests and of those who help with them. */
import type { PlaywrightRunOptions } from '#contracts/shared/developer/test/playwright-options.ts';
import type { CoverageAvailability, TestRepeatOptions } from '#contracts/shared/developer/test/requests.ts';
import type { TestResultNode, TestRunResult, TestStatus } from '#contracts/shared/developer/test/results.ts';
import type { TestRunnerId, TestRunScope } from '#contracts/shared/developer/test/runs.ts';
import type { Event } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import type { TestProjectModel } from './project-model.ts';

export type TestRunStatus = 'idle' | 'starting' | 'running' | 'exited' | 'cancelled' | 'failed';

/** The one run that a window shows. */
export interface TestControllerSnapshot {
  /** 0 before the first run. */
  readonly generation: number;
  readonly status: TestRunStatus;
  readonly workspaceRoot: string | null;
  readonly runner: TestRunnerId | null;
  readonly scope: TestRunScope | null;
  /** Of the file's text; it follows edits. */
  readonly revision: string | null;
  readonly environmentGeneration: number | null;
  readonly exitCode: number | null;
  readonly failureCode: string | null;
  readonly cleanupFailureCode: string | null;
  /** Null while it runs, and once its file was edited. */
  readonly result: TestRunResult | null;
}

export function isUnderWay({ status }: Pick<TestControllerSnapshot, 'status'>): boolean {
  return status === 'starting' || status === 'running';
}

export interface TestRunOptions {
  readonly debug?: boolean;
  readonly coverage?: boolean;
  readonly playwright?: PlaywrightRunOptions;
  readonly repeat?: TestRepeatOptions;
  /** Of the one test that is meant, as a run has named it: the file's text may not. */
  readonly selector?: string | undefined;
}

export type TestNodeState = TestStatus | 'running' | 'not-run';

export function isFailure(state: TestNodeState): boolean {
  return state === 'failed' || state === 'errored';
}

export interface TestTreeNode {
  readonly id: string;
  readonly kind: 'project' | 'file' | 'suite' | 'test';
  readonly name: string;
  readonly path: string | null;
  readonly line: number | null;
  readonly runner: TestRunnerId | null;
  readonly state: TestNodeState;
  readonly durationMs: number | null;
  readonly children: readonly TestTreeNode[];
  /** These two are a file's. */
  readonly continuous?: boolean;
  readonly coveragePercent?: number | null;
  /** These two come with a result. */
  readonly result?: TestResultNode;
  readonly flaky?: boolean;
  /** Only of a test that a run has named, and that its runner can be asked for by that name. */
  readonly selector?: string | undefined;
}

/** The workflow as its views use it. Paths are absolute; a run's promise settles when it has started or was refused. */
export interface TestWorkflow {
  readonly model: TestProjectModel;
  /** Another one whenever other toolchains are selected. */
  readonly environmentGeneration: number;
  readonly onDidChange: Event<TestControllerSnapshot>;
  snapshot(): TestControllerSnapshot;
  refreshDiscovery(): Promise<void>;
  runFile(filePath: string, runner?: TestRunnerId | null, options?: TestRunOptions): Promise<void>;
  runCursor(filePath: string, line: number, runner?: TestRunnerId | null, options?: TestRunOptions): Promise<void>;
  runAll(debug?: boolean, playwright?: PlaywrightRunOptions): Promise<void>;
  rerunFailed(): Promise<void>;
  stop(): Promise<void>;
  enableContinuous(filePath: string, line?: number | null): void;
  disableContinuous(): void;
  coverageAvailability(filePath: string, runner: TestRunnerId): Promise<CoverageAvailability>;
}

export type TestHandoffOutcome =
  | { readonly ok: true; readonly staged: number }
  | { readonly ok: false; readonly code: string };

/** What the views read of an assistant's explanation. */
export interface TestFailureExplanation {
  readonly classification: 'code-defect' | 'outdated-expectation' | 'undetermined';
  readonly explanation: string;
  readonly facts: readonly {
    readonly kind: 'assertion' | 'stack' | 'output' | 'source' | 'diff';
    readonly path: string;
    /** Its lines count from zero. */
    readonly range?: { readonly start: { readonly line: number } };
    readonly excerpt: string;
  }[];
}

/** "unavailable": the test did not run. */
export type TestRepetitionOutcome = 'passed' | 'failed' | 'unavailable';

export interface TestingAssistant {
  enabled(kind: 'explain' | 'affected'): boolean;
  explain(node: TestResultNode): Promise<TestFailureExplanation>;
  /** Gets the very record that `explain` answered. Settles after the review and the run that follows it. */
  fix(report: TestFailureExplanation): Promise<unknown>;
  runAffected(): Promise<unknown>;
  /** Not every runner can be told the order of its tests. */
  canRepeat(node: TestResultNode): boolean;
  /** Runs the test's file again, with its tests in the order that the seed gives. */
  repeat(node: TestResultNode, options: TestRepeatOptions): Promise<{ readonly outcome: TestRepetitionOutcome }>;
}

/** A workspace-relative path in the form that editor tabs have. */
export function absolutePath(root: string, path: string): string {
  if (root.startsWith('/') || !root.includes('\\')) return `${root.replace(/\/+$/, '')}/${path}`;
  return `${root.replace(/[\\/]+$/, '')}\\${path.replaceAll('/', '\\')}`;
}
