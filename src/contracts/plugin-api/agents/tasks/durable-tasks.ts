/** The document in which the windows of a project keep their plugins' tasks. It is taken whole or not at all. */
import { isAgentTaskKind } from '../../../shared/ai-tasks/ledger/tasks.ts';
import { isAgentToken, isSha256 } from '../../../shared/ai-tasks/values.ts';
import { utf8Length } from '../../../shared/json/utf8.ts';
import { hasOnlyKeys, isRecord, isWholeNumber } from '../../../shared/records/members.ts';
import { text } from '../../../shared/records/shapes.ts';
import { agentTaskJournalRecordIssue, type AgentTaskJournalRecord } from './journal.ts';
import type { AgentTaskAuthority } from './authority.ts';
import { pluginTaskRecordIssue, type PluginTaskRecord } from './records.ts';

/** Under which the host keeps the document, beside the ledgers of plugins. No plugin can have this id. */
export const NEUTRAL_TASK_STORE_OWNER = '_window-tasks';

export const AGENT_TASK_DURABLE_FORMAT = 1;

export const PLUGIN_TASK_STORE_LIMITS = Object.freeze({
  /** Of one document; also the attached context that one task remembers. */
  tasks: 256,
  /** A window may keep the text in its own storage, which holds little more. */
  storeBytes: 4 * 1024 * 1024,
});
const LIMITS = PLUGIN_TASK_STORE_LIMITS;

export const AGENT_TASK_TITLE_MAX = 256;
const isTitle = text(1, AGENT_TASK_TITLE_MAX);

/** By which a repeated request is recognised. */
export interface AgentTaskReplayKeys {
  /** The digest of the key under which the task was made; null for one that the workbench filed. */
  readonly created: string | null;
  readonly createdDigest?: string | null;
  readonly contexts: readonly { readonly key: string; readonly revision: number; readonly seq: number }[];
}

export interface DurableAgentTaskEntry {
  readonly id: string;
  readonly consumer: string;
  readonly kind: string;
  readonly contextEntries: number;
  readonly authority: AgentTaskAuthority;
  readonly title?: string;
  readonly keys?: AgentTaskReplayKeys;
}

const ENTRY_KEYS = ['id', 'consumer', 'kind', 'contextEntries', 'authority', 'title', 'keys'];

/** Undefined when there are none, null when they are invalid. */
export function keysOf(value: unknown): AgentTaskReplayKeys | null | undefined {
  if (value === undefined) return undefined;
  if (!isRecord(value) || !hasOnlyKeys(value, ['created', 'createdDigest', 'contexts'])) return null;
  const { created, createdDigest, contexts } = value;
  if (created !== null && !isSha256(created)) return null;
  if (createdDigest !== undefined && createdDigest !== null && !(isSha256(createdDigest) && created !== null))
    return null;
  if (!Array.isArray(contexts) || contexts.length > LIMITS.tasks) return null;
  const areSound = contexts.every(
    (row) =>
      isRecord(row) &&
      isSha256(row['key']) &&
      Number.isSafeInteger(row['revision']) &&
      Number.isSafeInteger(row['seq']),
  );
  return areSound ? (value as unknown as AgentTaskReplayKeys) : null;
}

/**
 * A frozen copy, or null. Its members stand in the order in which windows write them: one that reads and writes back
 * must make the same text, or two windows would rewrite the document for each other for ever.
 */
export function durableAgentTaskEntryOf(value: unknown): DurableAgentTaskEntry | null {
  if (!isRecord(value) || !hasOnlyKeys(value, ENTRY_KEYS)) return null;
  const { id, consumer, kind, contextEntries, authority, title } = value;
  if (!isAgentToken(id) || !isAgentToken(consumer) || !isAgentTaskKind(kind) || !isWholeNumber(contextEntries))
    return null;
  const stored = authorityOf(authority);
  if (!stored || stored.record.taskId !== id || stored.record.ownerPlugin !== consumer) return null;
  const keys = keysOf(value['keys']);
  if (keys === null || !(title === undefined || isTitle(title))) return null;
  return Object.freeze({
    id,
    consumer,
    kind,
    contextEntries,
    authority: stored,
    ...(title === undefined ? {} : { title }),
    ...(keys === undefined ? {} : { keys }),
  });
}

function authorityOf(value: unknown): AgentTaskAuthority | null {
  if (!isRecord(value)) return null;
  const { record, journal } = value;
  if (pluginTaskRecordIssue(record) !== null || !Array.isArray(journal)) return null;
  if (!journal.every((event, index) => agentTaskJournalRecordIssue(event, index) === null)) return null;
  return Object.freeze({
    record: record as unknown as PluginTaskRecord,
    journal: Object.freeze([...(journal as readonly AgentTaskJournalRecord[])]),
  });
}

/** `stored` is null where nothing was stored yet. Null for a document that is not acceptable. */
export function parseDurableAgentTaskEntries(stored: string | null): readonly DurableAgentTaskEntry[] | null {
  if (stored === null) return [];
  if (stored.length > LIMITS.storeBytes || utf8Length(stored) > LIMITS.storeBytes) return null;
  const document = parsed(stored);
  if (!isRecord(document) || !hasOnlyKeys(document, ['schemaVersion', 'entries'])) return null;
  const { schemaVersion, entries } = document;
  if (schemaVersion !== AGENT_TASK_DURABLE_FORMAT || !Array.isArray(entries) || entries.length > LIMITS.tasks)
    return null;
  const byId = new Map<string, DurableAgentTaskEntry>();
  for (const value of entries) {
    const entry = durableAgentTaskEntryOf(value);
    if (!entry || byId.has(entry.id)) return null;
    byId.set(entry.id, entry);
  }
  return [...byId.values()];
}

function parsed(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}

/** Why the host does not keep a text as the document. */
export function durableAgentTaskStoreIssue(
  stored: string,
): 'ledger_limit_exceeded' | 'ledger_future_schema' | 'ledger_schema_invalid' | null {
  if (parseDurableAgentTaskEntries(stored)) return null;
  if (stored.length > LIMITS.storeBytes || utf8Length(stored) > LIMITS.storeBytes) return 'ledger_limit_exceeded';
  const document = parsed(stored);
  const isNewer = isRecord(document) && isWholeNumber(document['schemaVersion'], AGENT_TASK_DURABLE_FORMAT + 1);
  return isNewer ? 'ledger_future_schema' : 'ledger_schema_invalid';
}
