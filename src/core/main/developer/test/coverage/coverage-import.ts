/** The two roads of coverage: a report file of the project, and the one that a test run wrote. */
import path from 'node:path';
import type { CoverageReport } from '#contracts/shared/developer/test/coverage-report.ts';
import type {
  CoverageImportAnswer,
  CoverageImportFailureCode,
  CoverageImportRequest,
} from '#contracts/shared/developer/test/requests.ts';
import type { TestRunResult } from '#contracts/shared/developer/test/results.ts';
import { mapWithConcurrency } from '#core/shared/lifecycle/map-with-concurrency.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { closeQuietly, openAuthorizedReadFile } from '../../../filesystem/reads/authorized-open.ts';
import { readAuthorizedFileBounded } from '../../../filesystem/reads/authorized-read.ts';
import type { Authorize, ReadControl } from '../../../filesystem/reads/read-control.ts';
import { coverageArtifact } from '../adapters/run-coverage.ts';
import { authorizerOf, nearestWith } from '../adapters/test-adapter-plan.ts';
import type { WorkspacePorts } from '../contract.ts';
import { COVERAGE_FILES_AT_ONCE, MAX_COVERAGE_REPORT_BYTES, MAX_GO_MODULE_BYTES } from '../limits.ts';
import { confinedTo } from '../reports/report-sources.ts';
import type { CoverageParseTask } from './coverage-parser.ts';
import type { CoverageControl, CoverageImportOwner } from './import-owner.ts';

/**
 * The canonical root together with the check that paths below it go through before they are read.
 */
interface Project {
  readonly root: string;
  readonly authorize: Authorize;
}

function refused(failureCode: CoverageImportFailureCode, message: string): CoverageImportAnswer {
  return { ok: false, failureCode, message };
}

/**
 * Answers null when go.mod is absent, too large or not authorized, and the parser then takes the
 * profile's names as plain paths. A line "module example.com/app" gives "example.com/app", with or
 * without quotes around the name.
 */
async function readGoModulePath(
  { root, authorize }: Project,
  moduleDir: string,
  control: ReadControl,
): Promise<string | null> {
  const reading = readAuthorizedFileBounded(
    path.join(root, moduleDir, 'go.mod'),
    authorize,
    MAX_GO_MODULE_BYTES,
    control,
  );
  const read = await reading.catch(() => null);
  // The catch above swallows a cancelled read too, so the control is asked again before null is
  // taken to mean that there is no module.
  control.assertCurrent();
  return /^module\s+"?([^\s"]+)/m.exec(read?.bytes.toString('utf8') ?? '')?.[1] ?? null;
}

/** Of the requested files, or of all: those not changed since the report was written. */
async function currentCoverageFileIndexes(
  { root, authorize }: Project,
  report: CoverageReport,
  reportMtimeMs: number,
  requestedPaths: readonly string[] | undefined,
  control: ReadControl,
): Promise<number[]> {
  // Slashes are made uniform because the paths are compared as text: a request for src\a.ts has to
  // match src/a.ts. Without a list this stays undefined and no file is left out.
  const requested = requestedPaths && new Set(requestedPaths.map((file) => file.replaceAll('\\', '/')));
  const verdicts = await mapWithConcurrency(report.files, COVERAGE_FILES_AT_ONCE, async (file) => {
    // Comparing with false lets an undefined set through; an empty list, on the other hand, leaves
    // out every file.
    if (requested?.has(file.path) === false) return false;
    control.assertCurrent();
    // A source that is gone or may not be opened counts as changed and does not fail the import.
    // Only its time is needed, so the handle is closed at once.
    const opened = await openAuthorizedReadFile(path.join(root, file.path), authorize).catch(() => null);
    if (opened) await closeQuietly(opened.handle);
    // Equal times count as unchanged: with a report of 1000 ms, a source of 1000 is current and
    // one of 1001 is not.
    return opened !== null && opened.stat.mtimeMs <= reportMtimeMs;
  });
  // The answer holds positions in report.files, not paths: [true, false, true] becomes [0, 2].
  return verdicts.flatMap((isCurrent, index) => (isCurrent ? [index] : []));
}

interface ReadReport extends Pick<CoverageParseTask, 'format' | 'bytes' | 'baseDirectory' | 'runId' | 'revision'> {
  readonly mtimeMs: number;
  readonly sourcePaths?: readonly string[];
}

/**
 * Both roads meet here once the bytes are read. The report's time and the requested paths are
 * split off, since only the comparison with the sources needs them and the rest goes to the parser
 * as it is.
 */
async function coverageOf(
  project: Project,
  { mtimeMs, sourcePaths, ...task }: ReadReport,
  control: CoverageControl,
): Promise<CoverageImportAnswer> {
  const goModulePath =
    task.format === 'go-coverprofile' ? await readGoModulePath(project, task.baseDirectory, control) : null;
  const answer = await control.parse({
    ...task,
    workspaceRoot: project.root,
    ...(goModulePath !== null && { goModulePath }),
  });
  // A root closed during the parse ends as a cancellation, before a bad answer could be reported
  // as an invalid report.
  control.assertCurrent();
  if (!answer.ok) {
    const message = answer.code === 'invalid-utf8' ? 'The report is not valid UTF-8' : 'The report could not be parsed';
    return refused('coverage_report_invalid', message);
  }
  const { report } = answer;
  return {
    ok: true,
    report,
    currentFiles: await currentCoverageFileIndexes(project, report, mtimeMs, sourcePaths, control),
  };
}

/**
 * Expected failures come back as refusals with their own code, while a cancellation is thrown and
 * left for importCoverage to translate.
 */
async function importReport(
  project: Project,
  request: CoverageImportRequest,
  control: CoverageControl,
): Promise<CoverageImportAnswer> {
  const { root, authorize } = project;
  const { format, sourcePaths } = request;
  const file = request.path.replaceAll('\\', '/');
  // The read authorizes the path again by itself. This earlier check exists to tell a path outside
  // the project from a file that merely can't be read.
  try {
    authorize(path.join(root, file));
  } catch {
    return refused('coverage_not_authorized', 'The report is outside the project');
  }
  let read;
  try {
    read = await readAuthorizedFileBounded(path.join(root, file), authorize, MAX_COVERAGE_REPORT_BYTES, control);
  } catch (error) {
    // A read that was cut short by cancellation must not be reported as an unreadable file.
    control.assertCurrent();
    return errorCode(error) === 'EFBIG'
      ? refused('coverage_report_too_large', 'The report exceeds the supported size')
      : refused('coverage_report_unreadable', 'The report could not be read');
  }
  const { mtimeMs } = read.stat;
  // The manifest decides where relative paths begin: with packages/a/package.json, a report in
  // packages/a/coverage is read from packages/a. Without one they begin at the root.
  const manifests = format === 'go-coverprofile' ? ['go.mod'] : ['package.json', 'go.mod'];
  const baseDirectory = nearestWith(authorize, root, file, ...manifests) ?? '';
  // No test run stands behind an imported file, so an id is made from the format and the clock,
  // and the revision follows the time at which the report was last written.
  const names = { runId: `coverage-${format}-${Date.now()}`, revision: String(mtimeMs) };
  return await coverageOf(
    project,
    { ...names, format, bytes: read.bytes, baseDirectory, mtimeMs, sourcePaths },
    control,
  );
}

/** Never rejects. */
export async function importCoverage(
  ports: WorkspacePorts & { readonly coverageImports: CoverageImportOwner },
  request: CoverageImportRequest,
): Promise<CoverageImportAnswer> {
  const root = ports.workspaceRoot(request.workspaceRoot);
  const attachment = root === null ? null : ports.workspaceAttachment(root);
  if (root === null || !attachment) return refused('coverage_no_workspace', 'The requested project is not open');
  // Closing and reopening the same root gives another attachment, so comparing the objects ends an
  // import that began before, although the path is equal again.
  const current = (): boolean => ports.workspaceRoot(root) === root && ports.workspaceAttachment(root) === attachment;
  const project = { root, authorize: authorizerOf(ports, root) };
  try {
    const run = await ports.coverageImports.run(root, current, (control) => importReport(project, request, control));
    return run.accepted ? run.value : refused('coverage_import_busy', 'Another coverage import is in progress');
  } catch {
    // Cancellation, the deadline and unexpected errors all arrive here; whether the project is
    // still open decides which message fits.
    return current()
      ? refused('coverage_report_failed', 'Coverage import was cancelled or could not be completed')
      : refused('coverage_no_workspace', 'The requested project is no longer open');
  }
}

interface CoveredRun extends Project {
  readonly directory: string;
  readonly startedAt: number;
  readonly moduleDir: string;
  readonly coverageImports: CoverageImportOwner;
  readonly current: () => boolean;
}

/** Answers the result as it was when its coverage can't be had. */
export async function attachTestCoverage(result: TestRunResult, run: CoveredRun): Promise<TestRunResult> {
  const { runner, runId, revision } = result.ref;
  // A runner without a coverage artifact gets its result back at once, without waiting for a turn.
  const artifact = coverageArtifact(runner, run.directory);
  if (!artifact) return result;
  try {
    const admission = await run.coverageImports.runInTurn(run.root, run.current, async (control) => {
      // The artifact is checked against the run's own folder, whereas the sources that it names
      // are later checked against the project.
      const { bytes, stat } = await readAuthorizedFileBounded(
        artifact.path,
        confinedTo(run.directory),
        MAX_COVERAGE_REPORT_BYTES,
        control,
      );
      // A file older than the start of the run can't be its output, so it is left aside and the
      // result stays without coverage.
      if (stat.mtimeMs < run.startedAt) return null;
      const report = {
        format: artifact.format,
        bytes,
        baseDirectory: run.moduleDir,
        runId,
        revision,
        mtimeMs: stat.mtimeMs,
      };
      return await coverageOf(run, report, control);
    });
    const answer = admission.accepted ? admission.value : null;
    // A refused turn, an old artifact and a report that doesn't parse all end alike: the test
    // result stands, only without coverage.
    return answer?.ok ? { ...result, coverage: { report: answer.report, currentFiles: answer.currentFiles } } : result;
  } catch (error) {
    // Once the project is closed a failure is expected, so it is not logged.
    if (run.current()) console.warn(`[dev-test] ${runner} left no usable coverage:`, String(error));
    return result;
  }
}
