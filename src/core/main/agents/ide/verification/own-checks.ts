/** What a failed test proves. One that meets a missing name, or can't be loaded, has checked nothing. */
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
  pytest: /^(?:assert\b|AssertionError\b|Failed: (?!Timeout))/,
  'go-test': /^(?![^]*(?:^|\n)panic: )/,
};
/** The others only name what was thrown instead. */
const OTHERS =
  /^(?!Test method .* threw exception|(?![\w.$\\]*(?:Assert|Comparison|Expectation))[\w.$\\]+(?:Exception|Error)\b)/;

type Failure = Pick<TestRunResult, 'ref' | 'roots'>;

function hasFailed(nodes: readonly TestResultNode[], counts: (test: TestResultNode) => boolean): boolean {
  return nodes.some(
    (node) => (node.kind === 'test' && node.status === 'failed' && counts(node)) || hasFailed(node.children, counts),
  );
}

/** For a fault that was put into the program on purpose: a crash would tell nothing of what the test looks at. */
export function failedAtOwnCheck({ ref, roots }: Failure): boolean {
  const form = MESSAGES[ref.runner] ?? OTHERS;
  return hasFailed(roots, ({ message = '' }) => form.test(message));
}

/** What runs here was compiled, so that it misses no name that only the fix has. */
const COMPILED: readonly TestRunnerId[] = ['go-test', 'junit-gradle', 'junit-maven', 'dotnet-test', 'ctest'];
const TIMEOUT = /^panic: test timed out|TimeoutException\b/m;
const DEPENDENCY = /(?:^|\/)(?:node_modules|site-packages|vendor)\//;

/** Whether a test has failed over what the program does: at a check of its own, or since the program threw. */
export function failedOverProgram(failure: Failure & Pick<TestRunResult, 'scope'>): boolean {
  const { ref, roots, scope } = failure;
  if (COMPILED.includes(ref.runner)) return hasFailed(roots, ({ message = '' }) => !TIMEOUT.test(message));
  return (
    failedAtOwnCheck(failure) ||
    hasFailed(roots, ({ stack = [] }) => {
      const places = stack.flatMap(({ location }) => location?.path ?? []).filter((file) => !DEPENDENCY.test(file));
      // Python tells the calls from the outermost on. What the test itself throws may be a name that is missing.
      const thrower = ref.runner === 'pytest' ? places.at(-1) : places[0];
      return thrower !== undefined && thrower !== scope.path;
    })
  );
}
