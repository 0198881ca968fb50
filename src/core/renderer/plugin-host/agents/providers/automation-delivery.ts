import { isRecord } from '#contracts/shared/records/members.ts';
import { AGENT_TASK_VIEW_LIMITS, AUTOMATION_DELIVERY_MS } from './limits.ts';
import {
  AGENT_TASK_VIEW_KIND,
  admittedAgentProviders,
  callAgentProvider,
  resolveAgentProvider,
  type AgentProviderPort,
} from './providers.ts';

/** The host's automated runs, as the window hears of them. Each answers how to stop listening. */
export interface AgentAutomationEvents {
  onInvoke(listener: (invocation: { readonly id: string; readonly ticket: string }) => void): () => void;
  onCancel(listener: (id: string) => void): () => void;
  onFinished(listener: (id: string) => void): () => void;
}

interface Delivery {
  readonly controller: AbortController;
  readonly canonicalId: string;
  readonly generation: number;
}

/**
 * Hands each automated run of this window to the one plugin that runs agents, which then claims it with its ticket.
 * `refused` gives a run back to the host, with the reason.
 */
export function activateAutomationDelivery(
  api: AgentAutomationEvents,
  contributions: AgentProviderPort,
  refused: (id: string, code: string) => void,
): { dispose(): void } {
  const active = new Map<string, Delivery>();
  let isDisposed = false;

  /** The code of a refusal; null when the plugin has taken the run. */
  async function hand(id: string, ticket: string, { controller, canonicalId, generation }: Delivery) {
    const call = await callAgentProvider(
      contributions,
      canonicalId,
      'invoke',
      { schemaVersion: 1, automation: { id, ticket } },
      { timeoutMs: AUTOMATION_DELIVERY_MS, signal: controller.signal },
    );
    // The run may be what started the plugin: the generation that served it is the one that counts.
    const served = call.ok ? (call.generation ?? generation) : generation;
    const now = resolveAgentProvider(contributions, AGENT_TASK_VIEW_KIND, canonicalId, AGENT_TASK_VIEW_LIMITS, served);
    if (!call.ok || !now.ok) return 'automation_provider_stale';
    const { value } = call;
    return isRecord(value) && value['accepted'] === true && value['id'] === id ? null : 'automation_invocation_refused';
  }

  async function deliver(id: string, ticket: string): Promise<void> {
    if (isDisposed || active.has(id)) return;
    const { admitted } = admittedAgentProviders(contributions, AGENT_TASK_VIEW_KIND, AGENT_TASK_VIEW_LIMITS);
    const [provider, ...others] = admitted;
    if (!provider || others.length > 0) {
      refused(id, provider ? 'automation_provider_ambiguous' : 'automation_provider_unavailable');
      return;
    }
    const { canonicalId, generation } = provider;
    const delivery = { controller: new AbortController(), canonicalId, generation };
    active.set(id, delivery);
    const code = await hand(id, ticket, delivery).catch(() => 'automation_invocation_refused');
    if (code !== null && !delivery.controller.signal.aborted) refused(id, code);
  }

  function cancel(id: string): void {
    const delivery = active.get(id);
    if (!delivery) return;
    active.delete(id);
    delivery.controller.abort();
    const input = { schemaVersion: 1, automationCancel: { id } };
    const options = { timeoutMs: AUTOMATION_DELIVERY_MS };
    void callAgentProvider(contributions, delivery.canonicalId, 'invoke', input, options);
  }

  const ends = [
    api.onInvoke(({ id, ticket }) => void deliver(id, ticket)),
    api.onCancel(cancel),
    api.onFinished((id) => void active.delete(id)),
  ];
  return {
    dispose() {
      if (isDisposed) return;
      isDisposed = true;
      for (const end of ends) end();
      for (const { controller } of active.values()) controller.abort();
      active.clear();
    },
  };
}
