/** From the end of a run to its result. */
import path from 'node:path';
import { TEST_WORKFLOW_CONTRACT_VERSION } from '#contracts/shared/developer/test/limits.ts';
import type { TestCompletion } from '#contracts/shared/developer/test/requests.ts';
import type { TestRunOutcome, TestRunResult } from '#contracts/shared/developer/test/results.ts';
import type { Authorize, ReadControl } from '../../../filesystem/reads/read-control.ts';
import { GRADLE_REPORT_FOLDER, mavenReportSuffix } from '../adapters/build-tools.ts';
import { RECORDING_FILE } from '../adapters/playwright.ts';
import type { PreparedTest } from '../contract.ts';
import { attachTestCoverage } from '../coverage/coverage-import.ts';
import type { ArtifactCandidate, ParsedReport } from '../parsers/parse-task.ts';
import type { PlaywrightArtifactStore } from './artifact-store.ts';
import { waitForExit } from './report-owner.ts';
import { readJUnitDirectory, readTrxDirectory, type ReportRead } from './report-sources.ts';

export interface CompletionPorts {
  readonly authorize: Authorize;
  readonly artifacts: PlaywrightArtifactStore;
  /** False once the test was cleaned up or its root has closed. */
  readonly current: () => boolean;
}

const NOTES = {
  codegen: 'Recording stopped. This is a draft; no tests were executed. Review and save before a real run.',
  trace: 'Trace Viewer closed. Viewing a trace executed no tests.',
  list: 'Collected browser projects and tests without executing them.',
};

/** The report is made once, by the first completion that is admitted. */
export async function completeTestReport(
  stored: PreparedTest | undefined,
  completion: TestCompletion,
  ports: CompletionPorts,
): Promise<TestRunResult> {
  if (!stored) throw new Error('Prepared test is unknown or expired');
  // A launch that failed may never have been consumed, so only that outcome is let through without
  // it.
  if (!stored.consumed && completion.outcome !== 'start-failed') {
    throw new Error('Prepared test terminal launch was not consumed');
  }
  // The promise itself is stored, before anything is awaited, so a second completion that comes
  // meanwhile gets the same result and its own values are ignored. A failure is kept in the same
  // way.
  stored.report ??= finishTestReport(stored, completion, ports);
  return await stored.report;
}

/**
 * Waits for the exit, then settles the cases that have no report to read, and only then parses,
 * adds coverage and keeps attachments. A run without a usable report still gets a result, with
 * zero counts.
 */
async function finishTestReport(
  stored: PreparedTest,
  completion: TestCompletion,
  ports: CompletionPorts,
): Promise<TestRunResult> {
  const { root, owner, request, startedAt, moduleDir } = stored;
  // No process will report an exit after a failed launch, so the wait below is ended here.
  if (completion.outcome === 'start-failed') stored.resolveExit(-1);
  const hasEnded = await waitForExit(stored.exit);
  // Comes before the test of the outcome, because a recorder that was stopped has still left a
  // file to keep.
  const toolReport = await playwrightToolReport(stored, completion, ports.artifacts);
  if (toolReport) return toolReport;
  if (completion.outcome !== 'exited') return emptyTestResult(stored, completion.outcome, completion);

  // Without an exit the report may still be in the writing, so it isn't read, and the run ends as
  // `parse-limited`, just like one whose report can't be parsed.
  const parsed = hasEnded ? await parseReport(stored, completion, ports) : null;
  if (!parsed) return emptyTestResult(stored, 'parse-limited', completion);
  const result =
    request.coverage && startedAt !== null
      ? await attachTestCoverage(parsed.result, {
          ...ports,
          root,
          startedAt,
          moduleDir,
          directory: owner.directory,
          coverageImports: owner.coverageImports,
        })
      : parsed.result;
  // The attachments are known only from the parsed report, so they are kept last and added to a
  // result that may already have coverage.
  return request.runner === 'playwright'
    ? await retainPlaywrightReportArtifacts(stored, parsed.attachments, result, ports.artifacts)
    : result;
}

async function parseReport(
  stored: PreparedTest,
  completion: TestCompletion,
  ports: CompletionPorts,
): Promise<ParsedReport | null> {
  const { ref, plan, request, moduleDir } = stored;
  // The exit code seen by the service wins over the one in the completion, which counts only while
  // the stored one is null; a stored 0 stays 0.
  const metadata = {
    ref,
    scope: plan.scope,
    workspaceRoot: stored.root,
    moduleDir,
    exitCode: stored.exitCode ?? completion.exitCode,
    durationMs: completion.durationMs,
    maxBytes: plan.report.maxBytes,
    candidates: request.candidates,
    declaredTests: stored.declaredTests,
    listing: request.playwright?.mode === 'list',
    outputTail: stored.outputTail,
  };
  try {
    // Reading is passed as a function, so that it runs under the control that `parsing` hands to
    // it.
    return await stored.owner.parsing.run(
      (control) => readReport(stored, ports.authorize, control),
      metadata,
      ports.current,
    );
  } catch (error) {
    // A failure after the test was cleaned up or its root closed tells nothing about the runner,
    // so it isn't logged.
    if (ports.current()) console.warn(`[dev-test] ${ref.runner} left no usable report:`, String(error));
    return null;
  }
}

/**
 * Three runners leave their reports in folders, which are read by their own rules. All others use
 * the source that `planTest` made: a file to be read now, or a stream that has been collecting
 * during the run.
 */
async function readReport(stored: PreparedTest, authorize: Authorize, control: ReadControl): Promise<ReportRead> {
  const { ref, owner, source, root, startedAt } = stored;
  const { maxBytes } = stored.plan.report;
  if (ref.runner === 'dotnet-test') return await readTrxDirectory(owner.directory, maxBytes, control);
  if (ref.runner === 'junit-gradle') {
    return await readJUnitDirectory(path.join(owner.directory, GRADLE_REPORT_FOLDER), maxBytes, {}, control);
  }
  if (ref.runner === 'junit-maven') {
    // Maven's reports lie in the project and not in the run's directory, so reading them needs the
    // workspace's authorization. The suffix and the start time tell this run's files from those of
    // earlier runs.
    const options = { authorize, suffix: mavenReportSuffix(ref), since: startedAt ?? 0 };
    return await readJUnitDirectory(path.join(root, 'target', 'surefire-reports'), maxBytes, options, control);
  }
  return source.kind === 'artifact' ? await source.read(control) : source.finish();
}

/**
 * Serves runs that left no usable report, and as the base of the recorder's and the trace viewer's
 * results. Zero counts here mean that nothing was read, so `outcome` has to tell why.
 */
function emptyTestResult(stored: PreparedTest, outcome: TestRunOutcome, completion: TestCompletion): TestRunResult {
  return Object.freeze({
    contractVersion: TEST_WORKFLOW_CONTRACT_VERSION,
    ref: stored.ref,
    scope: stored.plan.scope,
    outcome,
    exitCode: stored.exitCode ?? completion.exitCode,
    durationMs: completion.durationMs,
    counts: Object.freeze({ passed: 0, failed: 0, skipped: 0, errored: 0 }),
    roots: Object.freeze([]),
  });
}

/** The recorder and the trace viewer run until they are stopped, so that is their ordinary end. */
async function playwrightToolReport(
  stored: PreparedTest,
  completion: TestCompletion,
  store: PlaywrightArtifactStore,
): Promise<TestRunResult | null> {
  const mode = stored.request.playwright?.mode;
  // `list` isn't handled here, since it leaves a report that is parsed like that of a real run.
  if (mode !== 'codegen' && mode !== 'trace') return null;
  const { directory } = stored.owner;
  // Viewing a trace makes nothing new, so it has no candidates and ends with an empty list of
  // artifacts.
  const candidates = mode === 'codegen' ? [{ path: path.join(directory, RECORDING_FILE), name: RECORDING_FILE }] : [];
  const artifacts = await store.retain(stored.root, stored.attachment, directory, candidates);
  // Only a failed launch keeps its outcome. Any other, a cancelled one included, becomes
  // `completed`.
  const outcome = completion.outcome === 'start-failed' ? 'start-failed' : 'completed';
  return { ...emptyTestResult(stored, outcome, completion), note: NOTES[mode], artifacts };
}

async function retainPlaywrightReportArtifacts(
  stored: PreparedTest,
  candidates: readonly ArtifactCandidate[],
  result: TestRunResult,
  store: PlaywrightArtifactStore,
): Promise<TestRunResult> {
  // The run's directory is the boundary: an attachment that the report places elsewhere is passed
  // over by `retain`, and the result simply lacks it.
  const artifacts = await store.retain(stored.root, stored.attachment, stored.owner.directory, candidates);
  return { ...result, artifacts, ...(stored.request.playwright?.mode === 'list' && { note: NOTES.list }) };
}
