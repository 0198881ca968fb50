/*
 * Checks the gate that a plugin's request passes before it reaches the task provider: the
 * operation must be known, the request must be a bounded JSON record, and only then do the rules
 * of the operation itself apply. It also covers the access that a continuation needs, the copying
 * of records, and the validators for list filters and context payloads.
 */
import { expect, test } from 'vitest';
import {
  AGENT_TASK_EXECUTION_LIMITS,
  agentTaskExecutionAccess,
  agentTaskExecutionRequestIssue,
  boundedExecutionRecord,
} from './execution.ts';
import { AGENT_TASK_LIMITS, isAgentTaskContextPayload, isAgentTaskListFilter } from './requests.ts';

/**
 * Makes a record whose JSON text is exactly the given length. The empty frame takes 11 characters,
 * so a length of 20 leaves 9 for the filler, each of them one byte in UTF-8.
 */
const text = (length: number) => ({ text: 'x'.repeat(length - '{"text":""}'.length) });
const { requestBytes } = AGENT_TASK_EXECUTION_LIMITS;

// The name toString exists on every plain object, so this row fails if operations are looked up
// through the prototype. The two sizes stand on either side of the limit, which is itself still
// allowed.
test.each([
  ['toString', {}, 'task_execution_operation_unknown'],
  ['get', [], 'task_execution_request_invalid'],
  ['get', text(requestBytes + 1), 'task_execution_request_invalid'],
  ['get', text(requestBytes), null],
  ['create', { spec: { ownerPlugin: 'me' } }, null],
  ['create', { spec: { ownerPlugin: 'other' } }, 'task_owner_forbidden'],
  ['create', {}, 'task_owner_forbidden'],
  ['operation.next', { command: 'get', operationId: 'o' }, 'task_execution_request_invalid'],
  ['operation.next', { command: 'apply', operationId: 'o' }, null],
  ['operation.cancel', { command: 'apply' }, 'task_execution_request_invalid'],
])('%s (%#)', (operation, request, issue) => {
  expect(agentTaskExecutionRequestIssue('me', operation, request)).toBe(issue);
});

test('going on with a command needs what the command needed', () => {
  expect(agentTaskExecutionAccess('operation.next', { command: 'apply' })).toBe('apply');
  expect(agentTaskExecutionAccess('operation.next', { command: 'get' })).toBe('get');
  // Only a continuation is judged by the command in its request; elsewhere that member is ignored,
  // so it can't change the access needed.
  expect(agentTaskExecutionAccess('get', { command: 'apply' })).toBe('get');
});

test('a copy shares nothing and keeps what JSON keeps', () => {
  const inner = { a: 1, b: undefined };
  expect(boundedExecutionRecord({ inner }, 100)).toEqual({ inner: { a: 1 } });
  const cycle: Record<string, unknown> = {};
  // JSON.stringify throws on a cycle, which must come out as null and not as an exception.
  cycle['cycle'] = cycle;
  expect(boundedExecutionRecord(cycle, 100)).toBeNull();
});

test('a list is asked for by pages, and context claimed by what was taken of it', () => {
  const filters = [{ cursor: 'c' }, { limit: 0 }, { limit: AGENT_TASK_LIMITS.listPageSize + 1 }, { state: 'odd' }];
  expect(filters.map(isAgentTaskListFilter)).toEqual([true, false, false, false]);
  const payload = { schemaVersion: 1, ingress: 'web-preview-1', staged: 0 };
  const payloads = [
    payload,
    { ...payload, schemaVersion: 2 },
    { ...payload, staged: AGENT_TASK_LIMITS.contextEntriesPerTask + 1 },
  ];
  expect(payloads.map(isAgentTaskContextPayload)).toEqual([true, false, false]);
});
