import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import type { AgentTaskAccessOperation } from '#contracts/plugin-api/agents/tasks/execution.ts';
import type { AgentTaskTrust } from './contract.ts';

export type AgentTaskOperation = AgentTaskAccessOperation;

/** One kind of thing that the workbench hands to the plugin that takes context for an agent. */
export interface AgentTaskIngressRow {
  readonly id: string;
  /** The kind of the task that it becomes. */
  readonly contextKind: string;
  /** UTF-8 bytes of the content as JSON. */
  readonly contentBytes: number;
  /** How long it waits for the plugin to take it. */
  readonly ttlMs: number;
  /** Evidence that the workbench made, unless it says otherwise. */
  readonly trust?: AgentTaskTrust;
  readonly requiredOperation: AgentTaskOperation;
}

const TTL_MS = 30_000;

function row(contextKind: string, contentBytes: number, trust?: AgentTaskTrust): Omit<AgentTaskIngressRow, 'id'> {
  return { contextKind, contentBytes, ttlMs: TTL_MS, ...(trust && { trust }), requiredOperation: 'attach-context' };
}

/** What a page, a file or a test says is theirs, and may be written to mislead an agent. */
const ROWS = Object.freeze({
  'web-preview': row('web-preview', 256 * 1024, 'untrusted'),
  'editor-selection': row('editor-selection', 1024 * 1024, 'untrusted'),
  'editor-review': row('editor-review', 1024 * 1024, 'untrusted'),
  'test-failures': row('test-failures', 512 * 1024, 'untrusted'),
});
export type AgentTaskIngressRowId = keyof typeof ROWS;

export function agentTaskIngressRow(rowId: string): AgentTaskIngressRow | null {
  const found = ownRow<Omit<AgentTaskIngressRow, 'id'>>(ROWS, rowId);
  return found ? { id: rowId, ...found } : null;
}
