import { bulkRequest, event, request } from '../channel.ts';
import { longText, nullable, textLike } from '../checks.ts';
import type { LongText } from '../long-text.ts';

/** More than any ledger may have: whoever keeps them refuses one that is too large, with the digest of what it has. */
const MAX_TEXT_BYTES = 64 * 1024 * 1024;

/** Both null when nothing is stored. The text is answered as it stands, also a damaged one. */
export interface AgentLedgerRead {
  readonly text: string | null;
  readonly digest: string | null;
}

/** A refusal carries the digest of what is stored. */
export type AgentLedgerPublication =
  | { readonly ok: true; readonly digest: string }
  | { readonly ok: false; readonly code: string; readonly digest: string | null };

export interface AgentLedgerChange {
  /** The owner, which need not be a plugin. */
  readonly pluginId: string;
  readonly digest: string;
  /** The host asks for this session to be shown. */
  readonly openSession?: { readonly taskId: string; readonly attemptId: string; readonly generation: number };
}

export const ledgerDigest = nullable(textLike(/^(?:sha256:)?[0-9a-f]{64}$/, 'the digest of a ledger', 71));

/** The agent tasks of the window's project, which all its windows share. */
export const agentTaskChannels = {
  agentTasksRead: request<() => AgentLedgerRead>('agent-tasks:read', []),
  /** Replaces the document only where `expected` is still stored. */
  agentTasksPublish: bulkRequest<(expected: string | null, text: LongText) => AgentLedgerPublication>(
    'agent-tasks:publish',
    [ledgerDigest, longText(MAX_TEXT_BYTES)],
  ),
  /** Somebody has published, perhaps this window itself. */
  onAgentLedgerChanged: event<AgentLedgerChange>('agent-ledger:changed'),
};
