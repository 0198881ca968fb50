/*
 * Tests the rule that keeps room near a ledger's size ceiling, first on bare sizes and then
 * through the check that parses whole texts. The bare cases compare one task's next size with the
 * 1000 bytes it had in `BEFORE`.
 */
import { expect, test } from 'vitest';
import { TASK_LEDGER_LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';
import type { LedgerTaskState } from '#contracts/shared/ai-tasks/ledger/tasks.ts';
import { TASK_LEDGER_TERMINAL_RESERVE } from './limits.ts';
import { createTaskLedgerPublishCheck, taskLedgerTerminalReserveIssue } from './publish-check.ts';
import { ledgerText } from './testing.ts';

const { fileBytes } = TASK_LEDGER_LIMITS;
const { perTaskBytes } = TASK_LEDGER_TERMINAL_RESERVE;
const BEFORE = new Map([['task', { state: 'running' as LedgerTaskState, bytes: 1000 }]]);
const EXCEEDED = 'ledger_byte_limit_exceeded';

// One running task reserves `perTaskBytes`, so the first case ends exactly at the ceiling and its
// growth is never looked at. In the third, the task grows from 1000 to 1001 + `perTaskBytes`, one
// byte more than settling allows.
test.each([
  ['outside the reserve it may grow', 'running', 5000, fileBytes - perTaskBytes, null],
  ['a task that settles may take its reserve', 'completed', 1000 + perTaskBytes, fileBytes, null],
  ['but no more', 'interrupted', 1001 + perTaskBytes, fileBytes, EXCEEDED],
  ['a task that goes on may not grow', 'running', 1001, fileBytes, EXCEEDED],
  ['nor one that waits', 'waiting_input', 1001, fileBytes, EXCEEDED],
  ['but it may shrink', 'running', 1000, fileBytes, null],
  ['nothing may pass the ceiling', 'completed', 1000, fileBytes + 1, EXCEEDED],
] as const)('near the ceiling: %s', (_rule, state, bytes, nextBytes, issue) => {
  expect(taskLedgerTerminalReserveIssue(BEFORE, [{ taskId: 'task', state, bytes }], nextBytes)).toBe(issue);
});

// Even a task that shrinks from 1000 to 10 bytes is refused when there is no earlier size to
// compare it with.
test('near the ceiling no task can be added, and without a proven document none can settle', () => {
  const settled = { taskId: 'task', state: 'interrupted', bytes: 10 } as const;
  expect(taskLedgerTerminalReserveIssue(BEFORE, [{ ...settled, taskId: 'new' }], fileBytes)).toBe(EXCEEDED);
  expect(taskLedgerTerminalReserveIssue(null, [settled], fileBytes)).toBe(EXCEEDED);
});

test('a check tells the outward codes', () => {
  const check = createTaskLedgerPublishCheck();
  expect(check.prime(ledgerText())).toBeNull();
  expect(check.issue(ledgerText(['a', 'b']))).toBeNull();
  expect(check.prime('{"schemaVersion":9}')).toBe('ledger_future_schema');
  expect(check.issue('{"schemaVersion":5,"ledgerRevision":1,"records":[]}')).toBe('ledger_schema_invalid');
});
