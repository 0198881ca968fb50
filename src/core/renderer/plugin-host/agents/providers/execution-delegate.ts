import {
  AGENT_TASK_EXECUTION_LIMITS,
  AGENT_TASK_EXECUTION_OPERATIONS,
  boundedExecutionRecord,
  type AgentTaskExecutionOperation,
} from '#contracts/plugin-api/agents/tasks/execution.ts';
import { AGENT_TASK_VIEW_LIMITS } from './limits.ts';
import {
  AGENT_TASK_VIEW_KIND,
  admittedAgentProviders,
  callAgentProvider,
  resolveAgentProvider,
  type AgentProviderPort,
} from './providers.ts';

export type AgentTaskExecutionAnswer =
  | { readonly ok: true; readonly value: Readonly<Record<string, unknown>> }
  | { readonly ok: false; readonly reasonCode: string };

/** Carries the operations on agents' tasks to the one plugin that runs them. */
export interface AgentTaskExecutionDelegate {
  /** Null unless exactly one plugin does. It changes with each generation of that one. */
  identity(): string | null;
  available(): boolean;
  /**
   * `caller` is a plugin's id, or "builtin" for the workbench itself. `startGrant` issues what a person's click pays
   * for, to the plugin that it is given; whoever passes it also revokes the grant of a call that was refused.
   */
  execute(
    caller: string,
    operation: AgentTaskExecutionOperation,
    request: unknown,
    signal?: AbortSignal,
    startGrant?: (owner: string) => string,
  ): Promise<AgentTaskExecutionAnswer>;
}

const refused = (reasonCode: string): AgentTaskExecutionAnswer => ({ ok: false, reasonCode });

/** A provider may answer text: a whole task can be deeper than the plugin protocol lets a value be. */
function recordOf(value: unknown): Readonly<Record<string, unknown>> | null {
  const limit = AGENT_TASK_EXECUTION_LIMITS.responseBytes;
  if (typeof value !== 'string') return boundedExecutionRecord(value, limit);
  if (value.length > limit) return null;
  try {
    return boundedExecutionRecord(JSON.parse(value), limit);
  } catch {
    return null;
  }
}

export function createTaskExecutionDelegate(contributions: AgentProviderPort): AgentTaskExecutionDelegate {
  const providers = () => admittedAgentProviders(contributions, AGENT_TASK_VIEW_KIND, AGENT_TASK_VIEW_LIMITS).admitted;
  return Object.freeze({
    identity() {
      const [provider, ...others] = providers();
      return provider && others.length === 0 ? `${provider.canonicalId}:${provider.generation}` : null;
    },
    available: () => providers().length === 1,
    async execute(caller, operation, request, signal, startGrant) {
      const [provider, ...others] = providers();
      if (!provider) return refused('task_execution_unavailable');
      if (others.length > 0) return refused('task_execution_ambiguous');
      const { canonicalId, generation } = provider;
      const start = startGrant?.(provider.pluginId);
      const execution = { caller, operation, request, ...(start !== undefined && { start }) };
      const { timeoutMs } = AGENT_TASK_EXECUTION_OPERATIONS[operation];
      const call = await callAgentProvider(
        contributions,
        canonicalId,
        'invoke',
        { schemaVersion: 1, execution },
        { timeoutMs, signal },
      );
      if (!call.ok) return refused(call.reasonCode);
      const served = call.generation ?? generation;
      const limits = AGENT_TASK_VIEW_LIMITS;
      if (!resolveAgentProvider(contributions, AGENT_TASK_VIEW_KIND, canonicalId, limits, served).ok) {
        return refused('provider_generation_stale');
      }
      const value = recordOf(call.value);
      return value ? { ok: true, value } : refused('task_execution_result_invalid');
    },
  } satisfies AgentTaskExecutionDelegate);
}
