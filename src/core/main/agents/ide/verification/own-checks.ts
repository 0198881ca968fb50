/** Whether a test has failed at a check of its own. One that meets a missing name or a crash has checked nothing. */
import type { TestResultNode, TestRunResult } from '#contracts/shared/developer/test/results.ts';
import type { TestRunnerId } from '#contracts/shared/developer/test/runs.ts';

/** Jest calls most failed checks a plain "Error", and so does Vitest those of snapshots and promises. */
const JAVASCRIPT =
  /^(?:\w*Assert|assert\b|TestingLibraryElementError|Error: (?:.*\bexpect[.(]|expected number of assertions|Snapshot `|promise (?:resolved|rejected) ))/;

/** How the message of a failed check begins. */
const MESSAGES: Partial<Record<TestRunnerId, RegExp>> = {
  vitest: JAVASCRIPT,
  jest: JAVASCRIPT,
  playwright: JAVASCRIPT,
  pytest: /^(?:assert\b|AssertionError\b|Failed: )/,
  'go-test': /^(?![^]*(?:^|\n)panic: )/,
};
/** The others only name what was thrown instead. */
const OTHERS =
  /^(?!Test method .* threw exception|(?![\w.$\\]*(?:Assert|Comparison|Expectation))[\w.$\\]+(?:Exception|Error)\b)/;

export function failedAtOwnCheck({ ref, roots }: Pick<TestRunResult, 'ref' | 'roots'>): boolean {
  const form = MESSAGES[ref.runner] ?? OTHERS;
  const hasFailed = ({ kind, status, message = '', children }: TestResultNode): boolean =>
    (kind === 'test' && status === 'failed' && form.test(message)) || children.some(hasFailed);
  return roots.some(hasFailed);
}
