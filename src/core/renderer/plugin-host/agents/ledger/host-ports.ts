/** The task ledger and the task content of the plugin that runs agents, through the host. */
import type { AgentContentFacts } from '#contracts/shared/channels/agents/content.ts';
import type {
  AgentLedgerChange,
  AgentLedgerPublication,
  AgentLedgerRead,
} from '#contracts/shared/channels/agents/tasks.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { TaskContentRow } from '#contracts/shared/ai-tasks/content.ts';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';

export interface AgentLedgerPort {
  read(): Promise<AgentLedgerRead>;
  /**
   * `expected` is the digest the stored text must still have, or null for none. The stub in
   * worker-ledger.test.ts answers a mismatch with ok false and the present digest instead of
   * throwing.
   */
  publish(expected: string | null, text: string): Promise<AgentLedgerPublication>;
  /** Told of this plugin's ledger alone. */
  onChanged(listener: (change: Omit<AgentLedgerChange, 'pluginId'>) => void): { dispose(): void };
}

export interface AgentContentPort {
  /**
   * The parameters after the principal must keep the order of the host call, since
   * agentContentPort forwards them by position. Index 2 below is the source, after principal and
   * task id.
   */
  stage(
    taskId: string,
    source: Parameters<HostApi['agentContentStage']>[2],
    slot: string,
    facts: AgentContentFacts,
  ): Promise<TaskContentRow>;
  open(taskId: string, row: TaskContentRow): Promise<PluginRef>;
  release(taskId: string, blobId: string | null): Promise<void>;
}

/**
 * Both identities must belong to the same plugin: calls go out under the principal, while changes
 * are filtered by pluginId. Were they to differ, a holder would read one ledger and hear of
 * another.
 */
export function agentLedgerPort(
  api: Pick<HostApi, 'agentLedgerRead' | 'agentLedgerPublish' | 'onAgentLedgerChanged'>,
  pluginId: string,
  principal: PluginPrincipal,
): AgentLedgerPort {
  return Object.freeze({
    read: () => api.agentLedgerRead(principal),
    publish: (expected: string | null, text: string) => api.agentLedgerPublish(principal, expected, text),
    onChanged(listener: (change: Omit<AgentLedgerChange, 'pluginId'>) => void) {
      // Each call subscribes at the host anew, so each caller has to dispose of its own
      // subscription. The owner is dropped before the listener is told.
      const dispose = api.onAgentLedgerChanged(({ pluginId: owner, ...change }) => {
        if (owner === pluginId) listener(change);
      });
      return { dispose };
    },
  });
}

/**
 * Binds the principal once, so that holders of the port name only tasks and content.
 */
export function agentContentPort(
  api: Pick<HostApi, 'agentContentStage' | 'agentContentOpen' | 'agentContentRelease'>,
  principal: PluginPrincipal,
): AgentContentPort {
  return Object.freeze({
    stage: (...content: Parameters<AgentContentPort['stage']>) => api.agentContentStage(principal, ...content),
    open: (...content: Parameters<AgentContentPort['open']>) => api.agentContentOpen(principal, ...content),
    release: (...content: Parameters<AgentContentPort['release']>) => api.agentContentRelease(principal, ...content),
  });
}
