/*
 * Checks when a recorded effect proves a tool call, which error refuses it otherwise, and how
 * permissions and the number of calls come about. `effect` and `ledger` build a serialized ledger
 * whose default entry matches `call` and BINDING. The refusal cases each depart from that match,
 * in the ledger or in the request, and expect the code that belongs to the difference.
 */
import { expect, test } from 'vitest';
import { actionRecord, ledgerDocument, LEDGER_TIME } from '#contracts/shared/ai-tasks/ledger/testing.ts';
import { serializeTaskLedger } from '../ledger/format.ts';
import { countIdeAttemptEffects, ideArgumentsDigest, ideToolReceipt, permissionsOf } from './receipts.ts';

const BINDING = { taskId: 'task', attemptId: 'task-attempt', generation: 1 };
const call = { tool: 'ide.symbols', args: { path: 'a', limit: 1 }, projectId: 'workspace', revision: '1' } as const;

/**
 * `facts` are merged over the default facts, while `changed` replaces whole members of the effect.
 */
const effect = (id: string, facts: object = {}, changed: object = {}) => ({
  id,
  taskId: 'task',
  attemptId: 'task-attempt',
  kind: 'tool',
  idempotencyKey: `gateway:${id}`,
  status: 'executing' as const,
  facts: {
    operation: 'ide_symbols',
    argsDigest: ideArgumentsDigest(call.args),
    taskGeneration: 1,
    workspaceId: 'workspace',
    ...facts,
  },
  recordedAt: LEDGER_TIME,
  ...changed,
});
const ledger = (...effects: ReturnType<typeof effect>[]) => ({
  text: serializeTaskLedger(ledgerDocument([actionRecord('workspace', effects)])),
});

// The other effect failed and has other arguments, so it cannot be the proof, yet it is a call of
// the attempt and brings the count to 2.
test('one recorded call is the proof of one call', () => {
  const other = effect('other', { argsDigest: ideArgumentsDigest({}) }, { status: 'failed' });
  const receipt = ideToolReceipt(ledger(effect('one'), other), call, BINDING);
  expect(receipt).toMatchObject({ id: 'one', count: 2, revision: '1' });
  expect([...receipt.permissions]).toEqual(['read', 'plan-edit', 'execute']);
});

// Arguments in another order give another JSON text and so another digest. Another project fails
// at the attempt, because the workspace is compared before any effect is looked at.
test.each([
  ['no ledger', { text: '' }, call, 'ide_tool_receipt_missing'],
  ['two alike', ledger(effect('one'), effect('two')), call, 'ide_tool_receipt_missing'],
  ['one that has ended', ledger(effect('one', {}, { status: 'succeeded' })), call, 'ide_tool_receipt_missing'],
  ['other order', ledger(effect('one')), { ...call, args: { limit: 1, path: 'a' } }, 'ide_tool_receipt_missing'],
  ['another project', ledger(effect('one')), { ...call, projectId: 'other' }, 'ide_tool_attempt_mismatch'],
  ['another revision', ledger(effect('one')), { ...call, revision: '2' }, 'ide_tool_revision_mismatch'],
])('with %s a call is refused', (_name, text, request, code) =>
  expect(() => ideToolReceipt(text, request, BINDING)).toThrow(code),
);

// Of the four entries counted first, null and `{}` are no calls and the other two share an id,
// which leaves 1.
test('a route that only diagnoses plans no edits, and none allows nothing', () => {
  const { action } = actionRecord('workspace').task;
  expect([...permissionsOf({ ...action!, requestedMode: 'diagnose' })]).toEqual(['read', 'execute']);
  expect(permissionsOf(null).size).toBe(0);
  expect(countIdeAttemptEffects([null, effect('one'), effect('one'), {}], 'task', 'task-attempt', 1)).toBe(1);
  expect(countIdeAttemptEffects([effect('one')], 'task', 'task-attempt', 2)).toBe(0);
});
