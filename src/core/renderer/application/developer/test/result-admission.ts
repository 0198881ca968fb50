/** What the controller checks before it launches a prepared test or believes a report. */
import { MAX_TEST_ROOT_CHARS, TEST_WORKFLOW_CONTRACT_VERSION } from '#contracts/shared/developer/test/limits.ts';
import { sealedTestRunResult, testRunResultValidation } from '#contracts/shared/developer/test/result-validation.ts';
import type { TestRunResult } from '#contracts/shared/developer/test/results.ts';
import { isTestRunRef, isTestRunScope, sameTestRef, sameTestScope } from '#contracts/shared/developer/test/runs.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { ADMISSION_SLICE_STEPS } from '../../../model/developer/test/limits.ts';
import type { TerminalLaunchSnapshot } from '../../../workbench/terminal/contract.ts';
import type { PreparedTest, TestLaunch, TestRunRequest } from './contract.ts';

const MAX_LABEL_CHARS = 256;
const MAX_TOKEN_CHARS = 512;

/**
 * Any state but these two counts as ended, disposed and failed included.
 */
export function finalTerminal({ state }: TerminalLaunchSnapshot): boolean {
  return state !== 'starting' && state !== 'running';
}

/**
 * Ties the host's answer to the request that asked for it: same root, same path, same generation.
 * A request without a root cannot pass, because the answer's root must be a text that is not
 * empty.
 */
export function validPreparedTest(value: PreparedTest, request: TestRunRequest, generation: number): boolean {
  const isText = (text: unknown, max: number): boolean => typeof text === 'string' && text !== '' && text.length <= max;
  return (
    isText(value.label, MAX_LABEL_CHARS) &&
    isText(value.testToken, MAX_TOKEN_CHARS) &&
    isText(value.workspaceRoot, MAX_TEST_ROOT_CHARS) &&
    value.workspaceRoot === request.workspaceRoot &&
    isTestRunRef(value.ref) &&
    value.ref.generation === generation &&
    isTestRunScope(value.scope) &&
    value.scope.path === request.path &&
    Number.isSafeInteger(value.environmentGeneration) &&
    value.environmentGeneration >= 0
  );
}

/** Answers nothing once the work is no longer wanted. Always closes the generator. */
export async function driveInSlices<Result>(
  steps: Steps<Result>,
  sliceSteps: number,
  current: () => boolean,
  yieldControl: () => Promise<void>,
): Promise<Result | undefined> {
  // `current` is asked between slices and once more at the end, not at each step. With slices of
  // three, a generator that yields five times takes six calls of `next`: two slices with one pause
  // between them.
  try {
    while (current()) {
      for (let count = 0; count < sliceSteps; count += 1) {
        const step = steps.next();
        if (step.done) return current() ? step.value : undefined;
      }
      if (current()) await yieldControl();
    }
    return undefined;
  } finally {
    // Runs the generator's own cleanup when it is left early; on a finished generator it does
    // nothing.
    steps.return(undefined as Result);
  }
}

/** The value as a read-only result, or null. */
export async function admitTestRunResult(
  value: unknown,
  current: () => boolean,
  yieldControl: () => Promise<void>,
): Promise<TestRunResult | null> {
  const validation = testRunResultValidation(value, true);
  // A validation that throws counts as invalid, and one that was given up answers undefined. Both
  // lead to null.
  const isValid = await driveInSlices(validation, ADMISSION_SLICE_STEPS, current, yieldControl).catch(() => false);
  return isValid ? sealedTestRunResult(value) : null;
}

/** Never fails: a run that has ended always has a result. */
export async function admitPreparedTestReport(
  launch: TestLaunch,
  prepared: PreparedTest,
  stopRequested: boolean,
  current: () => boolean,
  yieldControl: () => Promise<void>,
): Promise<TestRunResult> {
  // A failed request is carried on as null, so it takes the same way as an unusable report.
  const report = await launch.report.catch(() => null);
  const result = await admitTestRunResult(report, current, yieldControl);
  // A well-formed report of another run or scope must not be shown as this one's.
  if (result && sameTestRef(result.ref, prepared.ref) && sameTestScope(result.scope, prepared.scope)) return result;
  // The exit code is read from the terminal now, after the wait for the report.
  return fallbackTestResult(prepared, launch.terminal.snapshot().exitCode, stopRequested);
}

/**
 * Stands in when no report could be admitted: no tests, no counts, and the outcome says whether
 * the run was stopped or just could not be read. Reference and scope are copied before they are
 * frozen, so the prepared test itself stays as it was.
 */
export function fallbackTestResult(prepared: PreparedTest, exitCode: number | null, cancelled: boolean): TestRunResult {
  return Object.freeze({
    contractVersion: TEST_WORKFLOW_CONTRACT_VERSION,
    ref: Object.freeze({ ...prepared.ref }),
    scope: Object.freeze({ ...prepared.scope }),
    outcome: cancelled ? 'cancelled' : 'parse-limited',
    exitCode,
    durationMs: 0,
    counts: Object.freeze({ passed: 0, failed: 0, skipped: 0, errored: 0 }),
    roots: Object.freeze([]),
  });
}

/** Ends a launch that nobody follows any more. */
export async function disposeDetachedTestLaunch(launch: TestLaunch): Promise<void> {
  // The terminal has to end first: the report is asked for only then, and waiting for it before
  // would not finish.
  if (!finalTerminal(launch.terminal.snapshot())) await launch.terminal.stop();
  await launch.report.catch(() => undefined);
  // The token goes after the report has settled, and a failure here does not keep the terminal
  // from being released.
  await launch.cleanup().catch(() => undefined);
  launch.terminal.release();
}
