/** What all adapters share. They refuse their input with type errors. */
import path from 'node:path';
import { MAX_TEST_REPORT_BYTES, TEST_WORKFLOW_CONTRACT_VERSION } from '#contracts/shared/developer/test/limits.ts';
import {
  isTestRunPlan,
  isTestRunRef,
  isTestRunScope,
  type TestProcessPlan,
  type TestReportFormat,
  type TestRunnerId,
  type TestRunPlan,
  type TestRunRef,
  type TestRunScope,
} from '#contracts/shared/developer/test/runs.ts';
import { isWorkspaceRelativePath } from '#contracts/shared/developer/workspace-relative-path.ts';
import { escapePattern } from '#core/shared/files/text-search.ts';
import type { Variables } from '../../environment/contract.ts';
import { DEFAULT_REPORT_BYTES } from '../limits.ts';

export interface AdapterInput {
  readonly ref: TestRunRef;
  readonly scope: TestRunScope;
  readonly maxReportBytes?: number;
  readonly environment: Variables;
}

/**
 * The assertion type lets a caller go on with the narrowed value, as after a check that a path is
 * not null.
 */
export function demand(condition: boolean, fault: string): asserts condition {
  if (!condition) throw new TypeError(fault);
}

/**
 * Ties the ref to the adapter's own runner, so that no plan is built under the ref of another.
 */
export function demandRun({ ref, scope }: AdapterInput, runner: TestRunnerId, subject: string): void {
  demand(isTestRunRef(ref) && ref.runner === runner, `invalid ${subject} ref`);
  demand(isTestRunScope(scope), `invalid ${subject} scope`);
}

export function demandReportPath(reportPath: string, framework: string): void {
  demand(path.isAbsolute(reportPath), `${framework} report path must be owner-absolute`);
}

/**
 * The default stands in only for an omitted ceiling. A zero is kept and then refused.
 */
export function reportCeiling({ maxReportBytes = DEFAULT_REPORT_BYTES }: AdapterInput, framework: string): number {
  demand(isReportBudget(maxReportBytes), `invalid ${framework} report byte ceiling`);
  return maxReportBytes;
}

/**
 * Accepts whole numbers from 1 up to and including the maximum. The integer check also turns away
 * NaN, fractions and Infinity.
 */
export function isReportBudget(maxBytes: number): boolean {
  return Number.isSafeInteger(maxBytes) && maxBytes > 0 && maxBytes <= MAX_TEST_REPORT_BYTES;
}

/**
 * The empty text stands for the project's root, which the path check need not accept.
 */
export function isProjectDirectory(directory: string): boolean {
  return directory === '' || isWorkspaceRelativePath(directory);
}

/** Null for a file outside the directory. */
export function below(directory: string, file: string): string | null {
  if (directory === '') return file;
  // The slash is part of the comparison: for "packages/app", the file "packages/app/a.ts" gives
  // "a.ts", but "packages/app2/a.ts" gives null.
  return file.startsWith(`${directory}/`) ? file.slice(directory.length + 1) : null;
}

/**
 * Without the group, the first anchor would bind only to the first name and the last anchor only
 * to the last.
 */
export function namePattern(names: readonly string[]): string {
  return `^(?:${names.map(escapePattern).join('|')})$`;
}

/** A relative path that no runner takes for an option, or for a file of arguments. */
export function pathArgument(file: string): string {
  return /^[-@]/.test(file) ? `./${file}` : file;
}

/** A frozen plan, or the fault when it is none. Only Go reports on its output. */
export function planOf(
  { ref, scope }: Pick<AdapterInput, 'ref' | 'scope'>,
  process: TestProcessPlan,
  report: { readonly format: TestReportFormat; readonly maxBytes: number },
  fault: string,
): TestRunPlan {
  const place = report.format === 'go-test-json' ? { kind: 'stream', source: 'stdout' } : { kind: 'artifact' };
  // Freezing is shallow, so each nested object is copied and frozen by itself. A caller who later
  // changes its argument list does not change the plan.
  const plan = Object.freeze({
    contractVersion: TEST_WORKFLOW_CONTRACT_VERSION,
    ref: Object.freeze({ ...ref }),
    scope: Object.freeze({ ...scope }),
    process: Object.freeze({ ...process, args: Object.freeze([...process.args]) }),
    report: Object.freeze({ ...place, format: report.format, producer: 'test-process', maxBytes: report.maxBytes }),
  });
  demand(isTestRunPlan(plan), fault);
  return plan;
}

/**
 * Keeps the command, the directory and the report's format and ceiling, and leaves the given plan
 * as it was. Going through planOf means that changed arguments meet the same check as those of a
 * new plan.
 */
export function withArguments(plan: TestRunPlan, args: readonly string[], fault: string): TestRunPlan {
  return planOf(plan, { ...plan.process, args }, plan.report, fault);
}
