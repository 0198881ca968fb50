/** Jest's JSON report, which Vitest writes too. */
import path from 'node:path';
import { inspect } from 'node:util';
import { MAX_TEST_MESSAGE_CHARS } from '#contracts/shared/developer/test/limits.ts';
import type { TestAssertion, TestStatus } from '#contracts/shared/developer/test/results.ts';
import { declarationFinder, isPlain } from '#core/shared/developer/test/candidates.ts';
import type { JavaScriptTest } from '#core/shared/developer/test/javascript-tests.ts';
import type { ReportedRun, ReportedTest, ReportMetadata } from './parse-task.ts';
import {
  type Fields,
  fieldsOf,
  fileFailure,
  locationAt,
  numberOf,
  plainText,
  projectPath,
  recordsOf,
  textOf,
  textsOf,
} from './report-values.ts';
import { printedAssertions } from './vitest-output.ts';

/** Vitest can't be told to leave out the thresholds that a project sets for some of its files. */
const MISSED_THRESHOLD = /^ERROR: (?:Coverage for|Uncovered) .* threshold \(/m;

/**
 * A status that is not known here counts as errored, so that it can't pass unnoticed.
 */
function statusOf({ status }: Fields): TestStatus {
  if (status === 'passed' || status === 'failed') return status;
  return ['pending', 'todo', 'skipped', 'disabled'].includes(textOf(status)) ? 'skipped' : 'errored';
}

function assertionOf(test: Fields): TestAssertion | undefined {
  // Sorted keys keep two objects that differ only in key order from looking different.
  const shown = (value: unknown): string =>
    inspect(value, { depth: 16, compact: false, sorted: true, maxArrayLength: 1000 });
  // Details without a matcher result become empty records, which the search passes over; the first
  // real comparison wins.
  const compared = recordsOf(test['failureDetails'])
    .map((detail) => fieldsOf(detail['matcherResult']))
    .find((result) => 'expected' in result || 'actual' in result);
  if (!compared) return undefined;
  const { expected, actual } = compared;
  // Two strings are kept raw. In a mixed pair both are inspected, so that the number 1 and the
  // string '1' show as `1` and `'1'`.
  if (typeof expected === 'string' && typeof actual === 'string') return { expected, actual };
  return { expected: shown(expected), actual: shown(actual) };
}

export function readJestReport(text: string, task: ReportMetadata): ReportedRun {
  const { scope, workspaceRoot, moduleDir } = task;
  const files = fieldsOf(JSON.parse(text))['testResults'];
  if (!Array.isArray(files)) throw new Error('no test results');
  const declarationOf = declarationFinder(task.declaredTests);
  const lastWords = task.outputTail.slice(-MAX_TEST_MESSAGE_CHARS);
  const printed = printedAssertions(task.ref.runner === 'vitest' ? task.outputTail : '');
  const printedPath = path.posix.relative(moduleDir, scope.path);
  const tests: ReportedTest[] = [];
  // Remembers failures outside the scope. They are not reported as tests, but they explain a
  // nonzero exit code.
  let otherFailed = false;
  const meant = task.declaredTests.find(({ selector }) => selector === scope.selector);
  /** A runner reports all others as skipped, and can't tell those of the same name apart. */
  const isMeant = (
    titles: readonly string[],
    declared: JavaScriptTest | undefined,
    status: TestStatus,
    line: unknown,
  ): boolean => {
    // When no declared test has the scope's selector, whatever ran is taken, and a skipped test
    // only if its joined titles equal the selector.
    if (!meant) return status !== 'skipped' || titles.join(' ') === scope.selector;
    // A test that ran is turned away only when it matches another declaration whose titles are
    // plain. A skipped one must match the meant declaration, and if that has no plain titles, its
    // line must be missing or one of the declaration's two.
    if (status !== 'skipped') return declared === meant || !(declared && isPlain(declared.titles));
    // A title that only a run knows fits every test.
    return (
      declared === meant &&
      (isPlain(meant.titles) || [undefined, meant.callLine, meant.startLine].includes(line as number))
    );
  };

  for (const file of recordsOf(files)) {
    const name = projectPath(workspaceRoot, moduleDir, textOf(file['name']));
    // Vitest's filter also takes every other file whose path holds the scope's.
    if (name !== scope.path) {
      // A file outside the workspace has the name null, so it lands here too.
      otherFailed ||= file['status'] === 'failed';
      continue;
    }
    const reported = recordsOf(file['assertionResults']);
    for (const test of reported) {
      const titles = [...textsOf(test['ancestorTitles']), textOf(test['title'])];
      const status = statusOf(test);
      const { line } = fieldsOf(test['location']);
      const declared = declarationOf(titles, line);
      // Only a scope of kind `node` is narrowed to one test; otherwise all the tests of the file
      // are kept.
      if (scope.kind === 'node' && !isMeant(titles, declared, status, line)) {
        otherFailed ||= status === 'failed';
        continue;
      }
      const failures = textsOf(test['failureMessages']);
      // The declaration's line goes before the one the runner gives. A test is flaky if it passed
      // but left failure messages or needed more than one invocation: passed with `invocations` 2
      // is flaky, with 1 or none it is not.
      tests.push({
        titles,
        status,
        location: locationAt(scope.path, declared?.startLine ?? line ?? null),
        durationMs: numberOf(test['duration']),
        message: failures.join('\n\n'),
        assertion: assertionOf(test) ?? (status === 'failed' ? printed(printedPath, titles) : undefined),
        flaky: status === 'passed' && (failures.length > 0 || (numberOf(test['invocations']) ?? 1) > 1),
      });
    }
    // Jest's message repeats the failures of the tests; Vitest's is the file's own.
    const isExplained =
      reported.some(({ status }) => status === 'failed') && (task.ref.runner === 'jest' || !file['message']);
    // Without this entry, a file that failed before any of its tests could run would leave no
    // trace. If it has no message, the end of the output stands in.
    if (file['status'] === 'failed' && !isExplained)
      tests.push(fileFailure(task, textOf(file['message']) || lastWords));
  }
  // Colours are stripped first, since the threshold pattern must match from the start of a line.
  const isExplained = otherFailed || MISSED_THRESHOLD.test(plainText(task.outputTail));
  // An unhandled error keeps the exit unexplained even if another file failed, so `resultOf` still
  // adds a failure when no reported test has one.
  return { tests, exitExplained: isExplained && !/Unhandled (?:Error|Rejection)/.test(task.outputTail) };
}
