/*
 * Gives tests a valid attempt request, a plugin consumer that records its events, and a ledger in
 * memory. The ledger holds one text with its digest. All port objects made from it share that
 * pair, the write count and the listeners, so one test can play several windows. A publish must
 * name the digest that is stored at that moment; when it succeeds, it replaces the pair and then
 * tells the listeners.
 */
import type { AgentTaskAttemptRequest } from '#contracts/plugin-api/agents/tasks/budgets.ts';
import type { PluginAgentTaskAccess } from '#contracts/plugin-api/agents/tasks/consent.ts';
import { PLUGIN_AGENT_TASK_ACCESS_OPERATIONS } from '#contracts/plugin-api/agents/tasks/consent.ts';
import type { AgentLedgerPublication, AgentLedgerRead } from '#contracts/shared/channels/agents/tasks.ts';
import { createPluginRefApplicationBudget } from '../../api/ref-budget.ts';
import { PluginRefRegistry } from '../../api/ref-registry.ts';
import type { AgentTaskConsumer, AgentTaskEvent } from './contract.ts';
import type { NeutralTaskStorePorts } from './host-store.ts';

const OPERATIONS = [...PLUGIN_AGENT_TASK_ACCESS_OPERATIONS];
export const ALL_ALLOWED = { operations: OPERATIONS, sharedProfile: false, generation: 1 };

export function attemptRequest(
  task: string,
  attempt: string,
  more: Partial<AgentTaskAttemptRequest> = {},
): AgentTaskAttemptRequest {
  // `more` is spread last, so a field given there replaces the default as a whole: a `costCeiling`
  // without `tier` is not filled up.
  return {
    schemaVersion: 1,
    task,
    attempt,
    provider: { canonicalId: 'a/do', catalogGeneration: '1' },
    runtime: { profileId: 'default' },
    costCeiling: { tier: 'unknown', maxCalls: 10 },
    ...more,
  };
}

export interface TestConsumer extends AgentTaskConsumer {
  readonly events: AgentTaskEvent[];
}

/** A plugin that may do everything, with what it is told. */
export function testConsumer(pluginId: string, scope: PluginAgentTaskAccess['scope'] = 'own'): TestConsumer {
  const events: AgentTaskEvent[] = [];
  return {
    pluginId,
    installationId: `installation-${pluginId}`,
    access: { scope, operations: OPERATIONS },
    refs: new PluginRefRegistry(pluginId, createPluginRefApplicationBudget(), (error) => console.error(error)),
    consent: { ...ALL_ALLOWED, sharedProfile: scope === 'shared-profile' },
    events,
    post: (event) => void events.push(event),
  };
}

/** One project's document in the host, with as many windows as ask for `ports`. */
export function testLedger() {
  let stored: AgentLedgerRead = { text: null, digest: null };
  let writes = 0;
  const listeners = new Set<(digest: string) => void>();
  const ledger = {
    refusal: null as string | null,
    // Getters, because publishing reassigns both variables and plain properties would keep their
    // first values.
    get stored() {
      return stored;
    },
    get writes() {
      return writes;
    },
    ports(failed: (error: unknown) => void = () => undefined): NeutralTaskStorePorts {
      return {
        failed,
        read: async () => stored,
        async publish(expected, text): Promise<AgentLedgerPublication> {
          // Yields once before the checks, so two publishes begun together are both under way
          // before either is judged.
          await Promise.resolve();
          if (ledger.refusal !== null) return { ok: false, code: ledger.refusal, digest: stored.digest };
          // Two windows that both read null: the first stores digest-1, the second still expects
          // null and is refused with digest-1.
          if (expected !== stored.digest) return { ok: false, code: 'ledger_concurrent_owner', digest: stored.digest };
          const digest = `digest-${++writes}`;
          stored = { text, digest };
          for (const listener of listeners) queueMicrotask(() => listener(digest));
          return { ok: true, digest };
        },
        onChanged(listener) {
          listeners.add(listener);
          return () => listeners.delete(listener);
        },
      };
    },
  };
  return ledger;
}
