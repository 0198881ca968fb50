import {
  agentTaskChannels,
  type AgentLedgerPublication,
  type AgentLedgerRead,
} from '#contracts/shared/channels/agent-tasks.ts';
import type { LongText } from '#contracts/shared/channels/long-text.ts';
import type { HostFeature } from '../feature.ts';
import type { PluginHostServices } from './feature.ts';

/** Keeps the document of a project's agent tasks. It is asked within the calling window's invocation. */
export interface NeutralTaskLedger {
  read(): Promise<AgentLedgerRead>;
  publish(expected: string | null, text: LongText): Promise<AgentLedgerPublication>;
}

/** Without a ledger nothing is stored, and nothing counts as stored. */
const NO_LEDGER: NeutralTaskLedger = {
  read: async () => ({ text: null, digest: null }),
  publish: async () => ({ ok: false, code: 'ledger_store_unavailable', digest: null }),
};

export function composeAgentTasks({ channels }: PluginHostServices, ledger = NO_LEDGER): HostFeature {
  channels.handle(agentTaskChannels.agentTasksRead, () => ledger.read());
  channels.handle(agentTaskChannels.agentTasksPublish, (_call, expected, text) => ledger.publish(expected, text));
  return {};
}
