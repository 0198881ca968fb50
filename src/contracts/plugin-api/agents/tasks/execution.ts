/** The operations by which a plugin reaches the provider of the workbench's agent tasks. */
import { utf8Length } from '../../../shared/json/utf8.ts';
import { isRecord } from '../../../shared/records/members.ts';
import { ownRow } from '../../contracts/own.ts';
import { freezeTree } from '../../contracts/freeze-tree.ts';
import type { PLUGIN_AGENT_TASK_ACCESS_OPERATIONS } from './consent.ts';

export const AGENT_TASK_EXECUTION_COMMAND_MS = 55_000;
/** The longest that a question is kept waiting for news. */
export const AGENT_TASK_EXECUTION_WAIT_MS = 20_000;
const LONG_POLL_MS = AGENT_TASK_EXECUTION_WAIT_MS + 10_000;
const QUERY_MS = 10_000;

export type AgentTaskAccessOperation = (typeof PLUGIN_AGENT_TASK_ACCESS_OPERATIONS)[number];

export interface AgentTaskExecutionRow {
  /** What the plugin must have declared and been allowed. */
  readonly access: AgentTaskAccessOperation;
  readonly timeoutMs: number;
}

export const AGENT_TASK_EXECUTION_OPERATIONS = freezeTree({
  create: { access: 'create', timeoutMs: AGENT_TASK_EXECUTION_COMMAND_MS },
  get: { access: 'get', timeoutMs: QUERY_MS },
  preparedEdit: { access: 'get', timeoutMs: QUERY_MS },
  refactoringPlan: { access: 'apply', timeoutMs: AGENT_TASK_EXECUTION_COMMAND_MS },
  actionAvailability: { access: 'get', timeoutMs: QUERY_MS },
  list: { access: 'get', timeoutMs: QUERY_MS },
  cancel: { access: 'cancel', timeoutMs: AGENT_TASK_EXECUTION_COMMAND_MS },
  apply: { access: 'apply', timeoutMs: AGENT_TASK_EXECUTION_COMMAND_MS },
  preview: { access: 'get', timeoutMs: 30_000 },
  waitForAnswer: { access: 'get', timeoutMs: LONG_POLL_MS },
  'watch.open': { access: 'watch', timeoutMs: QUERY_MS },
  'watch.next': { access: 'watch', timeoutMs: LONG_POLL_MS },
  'watch.close': { access: 'watch', timeoutMs: QUERY_MS },
  admitAction: { access: 'create', timeoutMs: AGENT_TASK_EXECUTION_COMMAND_MS },
  findAction: { access: 'get', timeoutMs: QUERY_MS },
  getAction: { access: 'get', timeoutMs: QUERY_MS },
  queryMetrics: { access: 'get', timeoutMs: QUERY_MS },
  'operation.next': { access: 'get', timeoutMs: LONG_POLL_MS },
  'operation.cancel': { access: 'get', timeoutMs: QUERY_MS },
} satisfies Readonly<Record<string, AgentTaskExecutionRow>>);
export type AgentTaskExecutionOperation = keyof typeof AGENT_TASK_EXECUTION_OPERATIONS;

/** Commands whose result can be waited for with "operation.next" and given up with "operation.cancel". */
export const AGENT_TASK_EXECUTION_POLLED_COMMANDS = Object.freeze([
  'create',
  'cancel',
  'apply',
  'preview',
  'refactoringPlan',
] as const);
const POLLED: readonly unknown[] = AGENT_TASK_EXECUTION_POLLED_COMMANDS;
const CONTINUATIONS: readonly string[] = ['operation.next', 'operation.cancel'];

/** UTF-8 bytes of the JSON text: enough for the description of a new task, and for a whole task with its reports. */
export const AGENT_TASK_EXECUTION_LIMITS = Object.freeze({
  requestBytes: 2 * 1024 * 1024,
  responseBytes: 8 * 1024 * 1024,
});

const OPERATION_ID_RE = /^[A-Za-z0-9_-][\w.:-]{0,127}$/;

export function isAgentTaskExecutionOperation(value: unknown): value is AgentTaskExecutionOperation {
  return ownRow<AgentTaskExecutionRow>(AGENT_TASK_EXECUTION_OPERATIONS, value) !== undefined;
}

/** To go on with a command, or to give it up, needs what the command itself needed. */
export function agentTaskExecutionAccess(
  operation: AgentTaskExecutionOperation,
  request: unknown,
): AgentTaskAccessOperation {
  const command = CONTINUATIONS.includes(operation) && isRecord(request) ? request['command'] : undefined;
  const continued = POLLED.includes(command) && isAgentTaskExecutionOperation(command) ? command : operation;
  return AGENT_TASK_EXECUTION_OPERATIONS[continued].access;
}

/** The JSON text of a record; null for anything else and for a text over the limit. */
export function executionRecordText(value: unknown, limit: number): string | null {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return null;
  try {
    const json: unknown = JSON.stringify(value);
    return typeof json === 'string' && json.length <= limit && utf8Length(json) <= limit ? json : null;
  } catch {
    return null;
  }
}

/** A copy that shares nothing with the original. */
export function boundedExecutionRecord(value: unknown, limit: number): Readonly<Record<string, unknown>> | null {
  const json = executionRecordText(value, limit);
  const copy: unknown = json === null ? null : JSON.parse(json);
  return isRecord(copy) ? copy : null;
}

export type AgentTaskExecutionRequestIssue =
  | 'task_execution_operation_unknown'
  | 'task_execution_request_invalid'
  | 'task_owner_forbidden';

export function agentTaskExecutionRequestIssue(
  caller: string,
  operation: unknown,
  request: unknown,
): AgentTaskExecutionRequestIssue | null {
  if (!isAgentTaskExecutionOperation(operation)) return 'task_execution_operation_unknown';
  const copy = boundedExecutionRecord(request, AGENT_TASK_EXECUTION_LIMITS.requestBytes);
  if (!copy) return 'task_execution_request_invalid';
  if (operation === 'create') {
    const { spec } = copy;
    return isRecord(spec) && spec['ownerPlugin'] === caller ? null : 'task_owner_forbidden';
  }
  if (!CONTINUATIONS.includes(operation)) return null;
  const { command, operationId } = copy;
  const isContinuation =
    POLLED.includes(command) && typeof operationId === 'string' && OPERATION_ID_RE.test(operationId);
  return isContinuation ? null : 'task_execution_request_invalid';
}
