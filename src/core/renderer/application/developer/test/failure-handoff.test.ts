/*
 * Pins down two promises of the failure hand-off: the running byte budget equals the size of the
 * JSON that is sent, and a hand-off that cannot go through answers its own code. The cases differ
 * in where they stop, three during projection and three at the ingress answer.
 */
import { expect, test } from 'vitest';
import type { TestResultNode } from '#contracts/shared/developer/test/results.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { TestControllerSnapshot } from '../../../model/developer/test/contract.ts';
import { TEST_FAILURE_HANDOFF_LIMITS } from '../../../model/developer/test/limits.ts';
import { runResult, testNode } from '../../../model/developer/test/testing.ts';
import { FailureProjectionBudget, projectCurrentTestFailures, TestFailureHandoff } from './failure-handoff.ts';

const shown = (roots: TestResultNode[]) =>
  ({ runner: 'jest', result: runResult('a', roots) }) as TestControllerSnapshot;
/**
 * The message mixes characters that JSON escapes with ones of two and four UTF-8 bytes, so
 * counting characters instead of written bytes would fail.
 */
const failed = testNode('t', 'failed', { message: '"\t😀я', location: { path: 'a', line: 12 } });

test('the estimate is the size of what is sent', () => {
  const budget = new FailureProjectionBudget('jest failures', TEST_FAILURE_HANDOFF_LIMITS);
  budget.reserve(failed, 's');
  // A second row brings in the comma between rows; its suite is empty because it stands at the
  // root.
  budget.reserve(failed, '');
  const answer = projectCurrentTestFailures(
    shown([testNode('s', 'failed', { kind: 'suite', children: [failed] }), failed]),
  );
  expect(answer.ok && utf8Length(JSON.stringify(answer.context))).toBe(budget.bytes);
});

test.each([
  ['empty', [testNode('t', 'passed')], undefined],
  ['limit_exceeded', Array.from({ length: 101 }, () => failed), undefined],
  ['secret_rejected', [{ ...failed, output: `${' '.repeat(4090)}ghp_${'a1'.repeat(18)}` }], undefined],
  ['service_unavailable', [failed], 'task_ingress_unavailable'],
  ['stage_rejected', [failed], 'task_ingress_unclaimed'],
  ['not_shared', [failed], 'task_ingress_not_shared'],
])('a hand-off is refused as %s', async (reason, roots, code) => {
  // Without a code the stub accepts, so the first three cases can only be refused before filing.
  const file = async () => (code === undefined ? ({ ok: true, staged: 1 } as const) : ({ ok: false, code } as const));
  expect(await new TestFailureHandoff({ file }).stage(shown(roots))).toEqual({
    ok: false,
    code: `test_failures_${reason}`,
  });
});
