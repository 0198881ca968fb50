/** What the window's test workflow needs, and the records that pass between its parts. */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { DeveloperEnvironmentSnapshot, EnvironmentLanguage } from '#contracts/shared/developer/environment.ts';
import type { PreparedTestAnswer, TestDocument } from '#contracts/shared/developer/test/requests.ts';
import type { TestRunCoverage, TestRunResult } from '#contracts/shared/developer/test/results.ts';
import type { TestRunnerId } from '#contracts/shared/developer/test/runs.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import type { TestRunOptions } from '../../../model/developer/test/contract.ts';
import type { TestBatch } from '../../../model/developer/test/test-batch-outcome.ts';
import type { TestWorkbenchGutterController } from '../../../workbench/editor/tests/test-workbench-gutter.ts';
import type { TerminalLaunchHandle } from '../../../workbench/terminal/contract.ts';

export interface TestRunRequest extends TestRunOptions {
  readonly kind: 'file' | 'cursor';
  readonly workspaceRoot: string | null;
  /** Relative to the root; a file outside it keeps its path, and is refused. */
  readonly path: string;
  readonly cursorLine?: number;
  readonly selectedRunner: TestRunnerId | null;
  /** Of the files that are run together with this one. */
  readonly batch?: TestBatch;
}

export interface PreparedTest extends PreparedTestAnswer {
  readonly workspaceRoot: string;
  readonly debug: boolean;
}

export type TestTerminal = Pick<TerminalLaunchHandle, 'snapshot' | 'onDidChange' | 'reveal' | 'stop' | 'release'>;
export type TestLauncher = (token: string, label: string, workspaceRoot: string) => TestTerminal;

export interface TestLaunch {
  readonly terminal: TestTerminal;
  /** The host's answer, not yet admitted. It is asked for when the terminal has ended. */
  readonly report: Promise<unknown>;
  /** Releases the token. */
  cleanup(): Promise<unknown>;
}

export interface SettledTestResult {
  readonly workspaceRoot: string;
  readonly result: TestRunResult;
}

export interface OpenTestDocument extends TestDocument {
  readonly filePath: string;
  readonly dirty: boolean;
}

/** `runCurrent` holds while the run's file is open, saved and as it was run. */
export type TestCoverageAcceptor = (root: string, coverage: TestRunCoverage, runCurrent: () => boolean) => unknown;

export interface RefusedTestFile {
  readonly path: string;
  readonly failureCode: string;
}

export interface TestWorkflowPorts {
  readonly host: Pick<
    HostApi,
    | 'platform'
    | 'devTestDiscover'
    | 'devTestSource'
    | 'devTestFacts'
    | 'devTestCoverageFacts'
    | 'devTestPrepare'
    | 'devTestReport'
    | 'devTestCleanup'
  >;
  readonly clock: Clock;
  readonly workspaceRoot: () => string | null;
  readonly environment: () => DeveloperEnvironmentSnapshot | null;
  readonly onEnvironmentChanged: (listener: () => void) => Subscription;
  /** Settles when the picker has closed. */
  readonly openEnvironmentPicker?: (language: EnvironmentLanguage) => Promise<void>;
  /** The file's editor, if it has one. Its `source` is built when it is read: not within a keystroke. */
  readonly document: (filePath: string) => OpenTestDocument | undefined;
  readonly launchTerminal: TestLauncher;
  readonly gutter: Pick<TestWorkbenchGutterController, 'show' | 'documentChanged' | 'clearWorkspace'>;
  readonly showResults: () => void;
  /** A run takes the saved text of a file whose editor has another. */
  readonly warnUnsaved: (path: string) => void;
  /** Coverage was asked for, and there is none. */
  readonly warnWithoutCoverage: (path: string) => void;
  /** A batch went on past files that could not be run: the results panel shows only its last one. */
  readonly warnRefused: (files: readonly RefusedTestFile[]) => void;
  readonly yieldControl: () => Promise<void>;
  readonly runBackground: (label: string, operation: () => Promise<unknown>) => void;
}
