import type { EnvironmentBindingRef, EnvironmentLanguage } from '#contracts/shared/developer/environment.ts';
import type { TestPrepareRequest } from '#contracts/shared/developer/test/requests.ts';
import type { TestRunResult } from '#contracts/shared/developer/test/results.ts';
import type { TestRunPlan, TestRunRef } from '#contracts/shared/developer/test/runs.ts';
import type { JavaScriptTest } from '#core/shared/developer/test/javascript-tests.ts';
import type { ParserWorker } from '#core/shared/lifecycle/parser-worker.ts';
import type { ExecuteProcess } from '../../platform/process/process-execution.ts';
import type { ProcessJoin } from '../../terminal/pty/contract.ts';
import type { Variables } from '../environment/contract.ts';
import type { TestReportOwner } from './reports/report-owner.ts';
import type { ReportSource } from './reports/report-sources.ts';

export interface ProjectAccess {
  /** The canonical path of a target inside the root; throws for any other. */
  readonly authorizeWithin: (target: string, root: string) => string;
}

export interface WorkspacePorts extends ProjectAccess {
  /** The canonical form of a root that the window has open. */
  readonly workspaceRoot: (requestedRoot: string) => string | null;
  /** Another object each time the root is attached. */
  readonly workspaceAttachment: (root: string) => object | null;
}

export interface ToolchainSelections {
  readonly generation: number;
  bindingRef(language: EnvironmentLanguage): EnvironmentBindingRef | null;
}

export type ResolveBinding = (ref: EnvironmentBindingRef) => Promise<{ readonly executablePath: string }>;
export type CreateWorker = () => ParserWorker;

export interface TestServicePorts extends WorkspacePorts {
  readonly exec: ExecuteProcess;
  readonly toolchains: (root: string) => Promise<ToolchainSelections>;
  /** Rejects when the selection is no longer that. */
  readonly resolveBinding: ResolveBinding;
  /** All variables of a program of that root. */
  readonly environment: (root: string) => Promise<Variables>;
  /** Every run makes a private folder in it. */
  readonly reportRoot: () => string;
  readonly createReportWorker: CreateWorker;
  readonly createCoverageWorker: CreateWorker;
  readonly now?: () => number;
}

/** What planning makes of a request. */
export interface PlannedTest {
  /** With the candidates that the preparation resolved. */
  readonly request: TestPrepareRequest;
  readonly sourceRevision: string;
  /** What the file declares, where it is JavaScript. */
  readonly declaredTests: readonly JavaScriptTest[];
  readonly bindingRef: EnvironmentBindingRef | null;
  readonly plan: TestRunPlan;
  readonly environment: Variables;
  readonly environmentGeneration: number;
  readonly source: ReportSource;
  /** The module or package that the plan runs in; empty for the root. */
  readonly moduleDir: string;
}

export interface PreparedTest extends PlannedTest {
  readonly token: string;
  readonly root: string;
  readonly attachment: object;
  readonly ref: TestRunRef;
  readonly owner: TestReportOwner;
  readonly expiresAt: number;
  readonly exit: Promise<number>;
  readonly resolveExit: (exitCode: number) => void;
  consumed: boolean;
  startedAt: number | null;
  exitCode: number | null;
  /** The end of what the process printed: some failures stand nowhere else. */
  outputTail: string;
  report: Promise<TestRunResult> | null;
}

export interface PreparedTestLaunch {
  readonly command: string;
  readonly args: readonly string[];
  readonly cwd: string;
  readonly env: Variables;
  readonly observer: { onData(chunk: string | Uint8Array): void; onExit(exitCode: number): void };
  /** Lets a cleanup stop the terminal's process. */
  readonly processJoin: ProcessJoin;
}
