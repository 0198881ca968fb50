/** Reads lcov, Cobertura XML and Go's cover profiles. Files outside the root are dropped, repeated ones merged. */
import { existsSync } from 'node:fs';
import path from 'node:path';
import {
  COVERAGE_CONTRACT_VERSION,
  type CoverageReport,
  type CoverageReportFormat,
  MAX_COVERAGE_FILES,
  MAX_COVERAGE_LINES_PER_FILE,
} from '#contracts/shared/developer/test/coverage-report.ts';
import { MAX_COVERAGE_LINE_VISITS } from '../limits.ts';
import { projectPath } from '../parsers/report-values.ts';
import { nodesNamed, parseReportXml } from '../parsers/xml-tree.ts';

export interface CoverageParseTask {
  readonly format: CoverageReportFormat;
  readonly bytes: Uint8Array;
  readonly workspaceRoot: string;
  /** Where the report's relative paths begin: its package or module, relative to the root. */
  readonly baseDirectory: string;
  readonly runId: string;
  readonly revision: string;
  /**
   * Set when the go.mod names a module; Go's profiles write files as import paths that begin with
   * it.
   */
  readonly goModulePath?: string;
}

export type CoverageParserAnswer =
  | { readonly ok: true; readonly report: CoverageReport }
  | { readonly ok: false; readonly code: 'invalid-utf8' | 'invalid-report' };

/** Counts hits of a line; no file means one outside the root. */
type Count = (file: string | null, line: number, hits: number) => void;

/**
 * Gives all malformed input the same error, which parseCoverage turns into 'invalid-report'.
 */
function demand(condition: unknown): asserts condition {
  if (!condition) throw new Error('invalid coverage report');
}

function readLcov(text: string, { workspaceRoot, baseDirectory }: CoverageParseTask, count: Count): void {
  // Undefined means outside a record, null means inside the record of a file that is not in the
  // project. Only the first makes a DA line an error.
  let file: string | null | undefined;
  for (const line of text.split(/\r?\n/)) {
    if (line.startsWith('SF:')) file = projectPath(workspaceRoot, baseDirectory, line.slice(3));
    else if (line === 'end_of_record') file = undefined;
    else if (line.startsWith('DA:')) {
      const [, number, hits] = /^DA:(\d+),(-?\d+)(?:,|$)/.exec(line) ?? [];
      demand(file !== undefined && number);
      count(file, Number(number), Number(hits));
    } else demand(/^(?:[A-Z]+:|#|\s*$)/.test(line));
  }
  // A report that breaks off inside a record is refused, not shown in part.
  demand(file === undefined);
}

function readCobertura(text: string, { workspaceRoot, baseDirectory }: CoverageParseTask, count: Count): void {
  const root = parseReportXml(text);
  demand(root.name === 'coverage' && nodesNamed(root, 'packages').length > 0);
  const sources = nodesNamed(root, 'source').map((source) =>
    path.resolve(workspaceRoot, baseDirectory, source.text.trim()),
  );
  for (const unit of nodesNamed(root, 'class')) {
    const { filename = '' } = unit.attributes;
    // A source folder that puts the file outside the project adds no candidate.
    const places = sources.flatMap((source) => projectPath(workspaceRoot, source, filename) ?? []);
    const exists = (place: string | null) => place !== null && existsSync(path.join(workspaceRoot, place));
    // A report from another machine names sources that are not here.
    const nearby = projectPath(workspaceRoot, baseDirectory, filename);
    // A candidate that exists wins, then the first one inside the project. The path from the base
    // folder counts unseen only if the report names no sources: with one foreign source, app.py is
    // taken from the base folder if it is there and dropped otherwise.
    const file = [...places, nearby].find(exists) ?? places[0] ?? (sources.length === 0 ? nearby : null);
    // The lines of its methods stand among the class's own once more.
    for (const { attributes } of unit.children.find(({ name }) => name === 'lines')?.children ?? []) {
      count(file, Number(attributes['number']), Number(attributes['hits']));
    }
  }
}

function readGoProfile(text: string, task: CoverageParseTask, count: Count): void {
  const { workspaceRoot, baseDirectory, goModulePath } = task;
  // In the module example.com/app, "example.com/app/pkg/a.go" becomes pkg/a.go below the base
  // folder. The slash in the comparison keeps example.com/app2 from passing as the same module.
  const fileOf = (name: string): string | null => {
    if (goModulePath === undefined || path.isAbsolute(name)) return projectPath(workspaceRoot, baseDirectory, name);
    if (!name.startsWith(`${goModulePath}/`)) return null;
    return projectPath(workspaceRoot, baseDirectory, name.slice(goModulePath.length + 1));
  };
  demand(text.startsWith('mode: '));
  for (const block of text.split(/\r?\n/)) {
    // Further mode lines are skipped, so profiles that were joined into one file can be read.
    if (block === '' || block.startsWith('mode: ')) continue;
    const [, name, first, last, statements, hits] = /^(.+):(\d+)\.\d+,(\d+)\.\d+ (\d+) (\d+)$/.exec(block) ?? [];
    demand(name);
    // A block without statements has nothing to run. Its lines still count as visits but mark no
    // line as instrumented.
    const file = statements === '0' ? null : fileOf(name);
    for (let line = Number(first); line <= Number(last); line += 1) count(file, line, Number(hits));
  }
}

/**
 * The readers only call count, so merging and limits are kept in one place, reportOf.
 */
const READERS = { lcov: readLcov, 'coverage-xml': readCobertura, 'go-coverprofile': readGoProfile };

function reportOf(text: string, task: CoverageParseTask): CoverageReport {
  const { format, runId, revision } = task;
  const hitsByFile = new Map<string, Map<number, number>>();
  let visits = 0;
  READERS[format](text, task, (file, line, hits) => {
    visits += 1;
    // Visits include lines of dropped files, which bounds the work even if nothing is kept. An
    // absent XML attribute becomes NaN and fails the check here.
    demand(visits <= MAX_COVERAGE_LINE_VISITS && Number.isSafeInteger(line) && Number.isInteger(hits));
    if (file === null || line < 1) return;
    const lines = hitsByFile.get(file) ?? new Map<number, number>();
    const before = lines.get(line) ?? 0;
    // Blocks of Go share the lines on which they meet, which ran no more often for that.
    const total = format === 'go-coverprofile' ? Math.max(before, hits) : before + Math.max(0, hits);
    // Lines with 0 hits are stored as well, for they are instrumented but not covered. Hits of 2
    // and 3 on one line make 5, but 3 for Go; the cap keeps a sum an exact integer.
    hitsByFile.set(file, lines.set(line, Math.min(total, Number.MAX_SAFE_INTEGER)));
    // Passing a limit fails the whole report instead of cutting it, which is why truncated is
    // false below.
    demand(hitsByFile.size <= MAX_COVERAGE_FILES && lines.size <= MAX_COVERAGE_LINES_PER_FILE);
  });
  const files = [...hitsByFile].map(([file, lines]) => ({
    path: file,
    lines: [...lines].map(([line, hits]) => ({ line, hits })).sort((left, right) => left.line - right.line),
  }));
  const lines = files.flatMap((file) => file.lines);
  const summary = {
    files: files.length,
    instrumentedLines: lines.length,
    coveredLines: lines.filter(({ hits }) => hits > 0).length,
  };
  return { contractVersion: COVERAGE_CONTRACT_VERSION, format, runId, revision, files, summary, truncated: false };
}

export function parseCoverage(task: CoverageParseTask): CoverageParserAnswer {
  // Declared outside the try so that the catch can tell the two failures apart: it is still
  // undefined only if decoding threw.
  let text: string | undefined;
  try {
    text = new TextDecoder('utf-8', { fatal: true }).decode(task.bytes);
    return { ok: true, report: reportOf(text, task) };
  } catch {
    return { ok: false, code: text === undefined ? 'invalid-utf8' : 'invalid-report' };
  }
}
