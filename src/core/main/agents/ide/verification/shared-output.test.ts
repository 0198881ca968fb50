/*
 * Checks that withoutOutput strips printed text from failed results but keeps their verdicts. The
 * fixtures plant the word "secret" where program output would stand, so one search of the
 * serialized answer finds a leak at any depth.
 */
import { expect, test } from 'vitest';
import { withoutOutput } from './shared-output.ts';

const checks = (status: 'passed' | 'failed') => ({
  diagnostics: { status: 'passed', summary: 'fine' },
  build: { status, summary: '"build" said\nsecret' },
  tests: { status, summary: '0 of 1 tests passed', passed: 0, total: 1, reasons: ['a.test.ts: a: secret'] },
});
const projectAnswer = (status: 'passed' | 'failed') =>
  ({
    verifier: 'builtin/ide-project-checks',
    outcome: status,
    projectChecks: { verification: checks(status) },
  }) as never;

test('a failed check keeps its verdict and loses what programs have printed', () => {
  const bare = withoutOutput(projectAnswer('failed'));
  expect(JSON.stringify(bare)).not.toContain('secret');
  expect(bare).toMatchObject({ outcome: 'failed', projectChecks: { verification: { tests: { total: 1 } } } });
  // The planted reason spans two lines, so the cut has to reach past the line break.
  const generated = { generatedTest: { accepted: false, reason: 'The test fails: a: secret\nsecret' } } as never;
  expect(withoutOutput(generated).generatedTest?.reason).toBe('The test fails');
  const refactoring = { verification: checks('failed'), steps: [{ id: 'a', verification: checks('failed') }] };
  expect(JSON.stringify(withoutOutput({ refactoring } as never))).not.toContain('secret');
});

test('an answer without output stays what it is', () => {
  const passed = projectAnswer('passed');
  // The same object is expected, not an equal copy, even though the passed summaries still hold
  // the planted word.
  expect(withoutOutput(passed)).toBe(passed);
});
