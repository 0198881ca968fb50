/*
 * Checks how failures are told apart, with messages and stacks shaped like those of the supported
 * runners. The first table feeds single messages to failedAtOwnCheck, which looks at the runner
 * and the message alone. The second adds a stack and the path of the test file for
 * failedOverProgram, which also accepts a failure whose innermost own frame lies outside the test.
 * Both build only the few result fields that the functions read, hence the casts.
 */
import { expect, test } from 'vitest';
import { failedAtOwnCheck, failedOverProgram } from './own-checks.ts';

/** As the runners write them. */
const MESSAGES: Readonly<Record<string, { readonly checks: readonly string[]; readonly others: readonly string[] }>> = {
  vitest: {
    checks: [
      'AssertionError: expected 1 to be 2 // Object.is equality',
      'AssertionError: my words: expected 1 to be 2 // Object.is equality',
      'AssertionError [ERR_ASSERTION]: custom text',
      'Error: Snapshot `snap 1` mismatched',
      'Error: promise resolved "1" instead of rejecting',
    ],
    others: [
      'TypeError: (0 , __vite_ssr_import_3__.helper) is not a function',
      'Error: neg',
      'TypeError: expected a number',
      'TestTimeoutError: Test timed out in 50ms.',
    ],
  },
  jest: {
    checks: [
      'Error: expect(received).toBe(expected) // Object.is equality\n\nExpected: 2\nReceived: 1',
      'assert.equal(received, expected)\n\nExpected value to be equal to:\n  2\nReceived:\n  1',
    ],
    others: ['TypeError: helper is not a function', 'Error: thrown: "Exceeded timeout of 50 ms for a test.'],
  },
  pytest: {
    checks: [
      'assert 1 == 2\n +  where 1 = <function sign at 0x7f1a8dc8a8e0>(1)',
      'AssertionError: words\nassert 1 == 2',
      "Failed: DID NOT RAISE <class 'ValueError'>",
    ],
    others: ["AttributeError: module 'calc' has no attribute 'helper'", 'ValueError: neg'],
  },
  'go-test': {
    checks: ['s_test.go:5: wrong', ''],
    others: [
      's_test.go:5: begun\npanic: runtime error: index out of range [1] with length 0 [recovered]\n\tpanic: runtime error',
    ],
  },
  'junit-gradle': {
    checks: ['org.opentest4j.AssertionFailedError: expected: <1> but was: <2>'],
    others: ['java.lang.NullPointerException: Cannot invoke "String.length()"'],
  },
};

// The failed test sits inside a suite that is marked failed too but has no message. Only nodes of
// kind "test" count, so the answer has to come from the nested one.
test.each(Object.entries(MESSAGES))('%s: a failed check is told from a crash', (runner, { checks, others }) => {
  const hasFailed = (message: string) => {
    const node = { id: '', kind: 'test', name: '', status: 'failed', location: null, durationMs: 1, message };
    const suite = { ...node, kind: 'suite', message: undefined, children: [{ ...node, children: [] }] };
    return failedAtOwnCheck({ ref: { runner }, roots: [suite] } as never);
  };
  // Filtering leaves the messages that were judged wrongly, so a failure prints exactly those
  // instead of a bare true or false.
  expect(checks.filter((message) => !hasFailed(message))).toEqual([]);
  expect(others.filter(hasFailed)).toEqual([]);
});

// The columns are the case, the runner, the message, the files of the stack in the runner's order,
// and the expected answer. Pytest lists the outermost call first, so "test_a.py calc.py" was
// thrown in calc.py, while in the JavaScript rows the first file threw. For go-test the stack
// decides nothing: only a timeout message makes the answer false.
test.each([
  [
    'the program crashes',
    'vitest',
    "TypeError: Cannot read properties of null (reading 'x')",
    'share.js a.test.js',
    true,
  ],
  [
    'a name is missing',
    'vitest',
    'TypeError: calc.helper is not a function',
    'a.test.js node_modules/vitest/run.js',
    false,
  ],
  [
    'a name is missing in a callback',
    'jest',
    'ReferenceError: missing is not defined',
    'a.test.js share.js a.test.js',
    false,
  ],
  ['a package throws at the test', 'jest', 'TypeError: no', 'node_modules/x/index.js a.test.js', false],
  ['it waits too long', 'vitest', 'TestTimeoutError: Test timed out in 50ms.', 'a.test.js', false],
  ['the program crashes', 'pytest', 'ZeroDivisionError: division by zero', 'test_a.py calc.py', true],
  [
    'a name is missing in a callback',
    'pytest',
    "NameError: name 'nothing' is not defined",
    'test_a.py calc.py test_a.py',
    false,
  ],
  ['the program panics', 'go-test', 'panic: runtime error: index out of range [3]', 'share.go share_test.go', true],
  ['it waits too long', 'go-test', 'panic: test timed out after 1s', 'share_test.go', false],
])('%s: whether a failure in %s is the program’s', (_case, runner, message, places, expected) => {
  const stack = places.split(' ').map((path) => ({ text: path, location: { path, line: 1 } }));
  const test = { kind: 'test', status: 'failed', message, stack, children: [] };
  // The test's own file is the first frame with "test" in its name and no slash. The slash matters
  // because "node_modules/vitest/run.js" contains "test" as well. Each row needs such a frame.
  const path = stack.find((frame) => /test/.test(frame.text) && !frame.text.includes('/'))!.text;
  expect(failedOverProgram({ ref: { runner }, scope: { path }, roots: [test] } as never)).toBe(expected);
});
