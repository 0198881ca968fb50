/** The task ledgers of the plugin that runs agents, and the attempts that its gateway may serve. */
import { AGENT_LEDGER_WIRE_MAX_CHARS } from '../../ai-tasks/ledger/limits.ts';
import { ledgerDigest, type AgentLedgerPublication, type AgentLedgerRead } from './tasks.ts';
import { bulkRequest, request } from '../channel.ts';
import { longText, text, wholeNumber } from '../checks.ts';
import type { LongText } from '../long-text.ts';
import { pluginPrincipal as principal, type PluginPrincipal as Principal } from '../principal.ts';

const name = text({ min: 1, max: 256 });

export const agentLedgerChannels = {
  /** The ledger of the window's project. */
  agentLedgerRead: request<(principal: Principal) => AgentLedgerRead>('agent-ledger:read', [principal]),
  /** Replaces the ledger only where `expected` is still stored. One byte too many is refused with a code. */
  agentLedgerPublish: bulkRequest<
    (principal: Principal, expected: string | null, text: LongText) => AgentLedgerPublication
  >('agent-ledger:publish', [principal, ledgerDigest, longText(2 * AGENT_LEDGER_WIRE_MAX_CHARS)]),
  /** False when the attempt may not be served. `deadline` is a time in milliseconds since the epoch. */
  agentGatewayAttemptBind: request<
    (
      principal: Principal,
      admission: string,
      taskId: string,
      attemptId: string,
      generation: number,
      deadline: number,
    ) => boolean
  >('agent-gateway:attempt-bind', [principal, name, name, name, wholeNumber(), wholeNumber()]),
  agentGatewayAttemptRevoke: request<(principal: Principal, admission: string) => void>(
    'agent-gateway:attempt-revoke',
    [principal, name],
    { binding: 'window' },
  ),
};
