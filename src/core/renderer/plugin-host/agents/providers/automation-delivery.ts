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
 * `refused` gives a run back to the host, with the reason. `revive` is told which plugins offer to take it, and
 * starts those anew that have failed; it answers null when there is nothing to wait for.
 */
export function activateAutomationDelivery(
  api: AgentAutomationEvents,
  contributions: AgentProviderPort,
  refused: (id: string, code: string) => void,
  revive: (offering: readonly string[]) => Promise<unknown> | null = () => null,
): { dispose(): void } {
  const active = new Map<string, Delivery>();
  /** Runs whose plugin is started anew. */
  const waiting = new Set<string>();
  let isDisposed = false;

  const providers = () => admittedAgentProviders(contributions, AGENT_TASK_VIEW_KIND, AGENT_TASK_VIEW_LIMITS).admitted;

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
    if (isDisposed || active.has(id) || waiting.has(id)) return;
    // The run may be what starts the plugin. Where that fails, there is a second try.
    for (let code = ''; ;) {
      const revival = revive(providers().map(({ pluginId }) => pluginId));
      if (revival) {
        waiting.add(id);
        await revival;
        // It may have been cancelled meanwhile.
        if (!waiting.delete(id)) return;
      } else if (code !== '') {
        refused(id, code);
        return;
      }
      const [provider, ...others] = providers();
      if (!provider || others.length > 0) {
        refused(id, provider ? 'automation_provider_ambiguous' : 'automation_provider_unavailable');
        return;
      }
      const { canonicalId, generation } = provider;
      const delivery = { controller: new AbortController(), canonicalId, generation };
      active.set(id, delivery);
      const refusal = await hand(id, ticket, delivery).catch(() => 'automation_invocation_refused');
      if (refusal === null || delivery.controller.signal.aborted) return;
      if (revival) {
        refused(id, refusal);
        return;
      }
      code = refusal;
    }
  }

  function cancel(id: string): void {
    waiting.delete(id);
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
      waiting.clear();
      for (const { controller } of active.values()) controller.abort();
      active.clear();
    },
  };
}
