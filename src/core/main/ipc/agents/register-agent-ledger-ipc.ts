import { NEUTRAL_TASK_STORE_OWNER } from '#contracts/plugin-api/agents/tasks/durable-tasks.ts';
import { agentLedgerChannels } from '#contracts/shared/channels/agents/ledgers.ts';
import { agentTaskChannels } from '#contracts/shared/channels/agents/tasks.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { wholeText, type LongText } from '#contracts/shared/channels/long-text.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { AgentLedgerStore } from '../../agents/ledger/store.ts';
import type { GatewayAttempts } from '../../plugin-host/runtime/sidecars/gateway.ts';

export interface AgentLedgerIpcPorts {
  readonly ledgers: AgentLedgerStore;
  /** The plugin that a principal stands for; throws for one that may have no ledger. */
  readonly authorize: (page: Page, principal: PluginPrincipal) => string;
  /** Runs before the owner first reads its ledger in a project: what an earlier run left is put in order. */
  readonly opening: (owner: string) => Promise<void>;
  readonly gatewayAttempts: () => Promise<Pick<GatewayAttempts, 'bind' | 'revoke'> | null>;
}

/** Each call reaches the ledger of its window's project, and of no other plugin than the one that calls. */
export function registerAgentLedgerIpc(channels: ChannelRegistrar, ports: AgentLedgerIpcPorts): void {
  const { ledgers, authorize, opening, gatewayAttempts } = ports;
  const publish = (owner: string, expected: string | null, text: LongText, assertCurrent: () => void) =>
    ledgers.publishProject(owner, undefined, expected, wholeText(text), assertCurrent);

  channels.handle(agentLedgerChannels.agentLedgerRead, async (call, principal) => {
    const owner = authorize(call.page, principal);
    await opening(owner);
    call.assertCurrent();
    return ledgers.read(owner);
  });
  channels.handle(agentLedgerChannels.agentLedgerPublish, (call, principal, expected, text) =>
    publish(authorize(call.page, principal), expected, text, () => {
      call.assertCurrent();
      authorize(call.page, principal);
    }),
  );
  channels.handle(agentTaskChannels.agentTasksRead, () => ledgers.read(NEUTRAL_TASK_STORE_OWNER));
  channels.handle(agentTaskChannels.agentTasksPublish, (call, expected, text) =>
    publish(NEUTRAL_TASK_STORE_OWNER, expected, text, () => call.assertCurrent()),
  );
  channels.handle(agentLedgerChannels.agentGatewayAttemptBind, async ({ page }, principal, ...attempt) => {
    const attempts = await gatewayAttempts();
    return attempts !== null && attempts.bind(page, authorize(page, principal), ...attempt);
  });
  channels.handle(agentLedgerChannels.agentGatewayAttemptRevoke, async ({ page }, principal, admission) => {
    (await gatewayAttempts())?.revoke(page, authorize(page, principal), admission);
  });
}
