/** Which lines of which files a run executed. */
import { guardOf, having, oneOf, parsedLater, record, text, wholeNumber } from '../../channels/checks.ts';
import { workspaceRelativePath } from '../workspace-relative-path.ts';
import { isReportList, reportItem, sealReportRecord, type StepwiseCheck } from './sealing.ts';

export const COVERAGE_CONTRACT_VERSION = 1;
export const COVERAGE_REPORT_FORMATS = ['lcov', 'coverage-xml', 'go-coverprofile'] as const;
// Room for a large repository; a report goes to the window whole.
export const MAX_COVERAGE_FILES = 20_000;
export const MAX_COVERAGE_LINES_PER_FILE = 200_000;
export const MAX_COVERAGE_RUN_ID_CHARS = 128;
export const MAX_COVERAGE_REVISION_CHARS = 256;

export type CoverageReportFormat = (typeof COVERAGE_REPORT_FORMATS)[number];

/**
 * Lines count from 1. An entry with 0 hits is valid: the line is listed but was not executed.
 */
export interface CoverageLine {
  readonly line: number;
  readonly hits: number;
}

export interface CoverageFile {
  readonly path: string;
  /** Strictly ascending. */
  readonly lines: readonly CoverageLine[];
}

export interface CoverageSummary {
  readonly files: number;
  readonly instrumentedLines: number;
  readonly coveredLines: number;
}

export interface CoverageReport {
  readonly contractVersion: typeof COVERAGE_CONTRACT_VERSION;
  readonly format: CoverageReportFormat;
  readonly runId: string;
  readonly revision: string;
  readonly files: readonly CoverageFile[];
  readonly summary: CoverageSummary;
  readonly truncated: false;
}

/**
 * The most lines that a report within both limits can hold: 20,000 × 200,000 = 4,000,000,000,
 * which is more than 32 bits take but still an exact number.
 */
const lineCount = wholeNumber({ min: 0, max: MAX_COVERAGE_FILES * MAX_COVERAGE_LINES_PER_FILE });

export const isCoverageLine = guardOf<CoverageLine>(
  record({ line: wholeNumber({ min: 1 }), hits: wholeNumber({ min: 0 }) }),
);

export const isCoverageSummary = guardOf<CoverageSummary>(
  having(
    record({
      files: wholeNumber({ min: 0, max: MAX_COVERAGE_FILES }),
      instrumentedLines: lineCount,
      coveredLines: lineCount,
    }),
    (summary) => summary.coveredLines <= summary.instrumentedLines,
    'covers more lines than it has',
  ),
);

// The members that are `parsedLater` are walked below.
const isFileHead = guardOf(record({ path: workspaceRelativePath, lines: parsedLater<unknown>() }));
/**
 * Checks the small members at once and leaves `files` and `summary` unchecked, so that passing
 * this guard does not yet make a value a report.
 */
const isReportHead = guardOf(
  record({
    contractVersion: oneOf(COVERAGE_CONTRACT_VERSION),
    format: oneOf(...COVERAGE_REPORT_FORMATS),
    runId: text({ min: 1, max: MAX_COVERAGE_RUN_ID_CHARS }),
    revision: text({ min: 1, max: MAX_COVERAGE_REVISION_CHARS }),
    files: parsedLater<unknown>(),
    summary: parsedLater<unknown>(),
    truncated: oneOf(false),
  }),
);

/** Pauses after every line. */
export function* coverageFileValidation(value: unknown, seal = false): StepwiseCheck {
  // Sealing goes before the check, so that what was checked cannot change during a later pause.
  if ((seal && !sealReportRecord(value)) || !isFileHead(value)) return false;
  const { lines } = value;
  if (!isReportList(lines, MAX_COVERAGE_LINES_PER_FILE, seal)) return false;
  let previous = 0;
  for (let index = 0; index < lines.length; index += 1) {
    const entry = reportItem(lines, index, seal);
    if ((seal && !sealReportRecord(entry)) || !isCoverageLine(entry) || entry.line <= previous) return false;
    previous = entry.line;
    // The verdict is the generator's return value, not a yielded one, so the caller has to run it
    // to its end to learn it.
    yield;
  }
  return true;
}

/** Pauses after every line and every file. With `seal`, all that it has passed is read-only. */
export function* coverageReportValidation(value: unknown, seal = false): StepwiseCheck {
  if ((seal && !sealReportRecord(value)) || !isReportHead(value)) return false;
  const { files, summary } = value;
  if (!isReportList(files, MAX_COVERAGE_FILES, seal)) return false;
  const paths = new Set<string>();
  for (let index = 0; index < files.length; index += 1) {
    const file = reportItem(files, index, seal);
    // Passes the pauses of the inner walk on to the caller and then takes its verdict. A file of 3
    // lines pauses 3 times there and once more below.
    if (!(yield* coverageFileValidation(file, seal))) return false;
    // The cast rests on the validation just passed, whose result does not narrow the type.
    const { path } = file as CoverageFile;
    if (paths.has(path)) return false;
    paths.add(path);
    yield;
  }
  // The summary comes last, and is sealed before it is read, like the records above.
  return (!seal || sealReportRecord(summary)) && isCoverageSummary(summary);
}
