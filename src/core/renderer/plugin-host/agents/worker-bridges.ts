/*
 * Builds the agent bridge and the task bridge for one plugin from a single set of options. Each
 * has its own condition, so a plugin may get both, one or neither. Construction is all or nothing:
 * if the task bridge throws, the agent bridge is disposed before the error goes on.
 */
import type { PluginAgentRequirement } from '#contracts/plugin-api/agents/declarations.ts';
import type { PluginAgentTaskAccess } from '#contracts/plugin-api/agents/tasks/consent.ts';
import type { AgentContributionsFacade } from './contributions/facade.ts';
import {
  WorkerAgentBridge,
  type AgentProviderChooser,
  type WorkerAgentBridgeOptions,
  type WorkerAgentRequirements,
} from './orchestration.ts';
import type { AgentRequirementHost } from './requirements/host.ts';
import { WorkerAgentTaskBridge, type WorkerAgentTaskBridgeOptions } from './tasks/worker-bridge.ts';

export interface WorkerAiBridgesOptions
  extends
    Omit<WorkerAgentTaskBridgeOptions, 'access' | 'requirementHost'>,
    Pick<WorkerAgentBridgeOptions, 'captureWork'> {
  /** The plugin belongs to the product. */
  readonly builtin: boolean;
  /** It may run agents. */
  readonly orchestrates: boolean;
  readonly contributions: AgentContributionsFacade | null;
  /** Undefined for a plugin that declares no access to tasks. */
  readonly access: PluginAgentTaskAccess | undefined;
  readonly requirementHost: AgentRequirementHost | null;
  readonly requirements: readonly PluginAgentRequirement[];
  readonly chooser?: AgentProviderChooser | undefined;
}

/** The two ways in which one started plugin works with agents. Either may be missing; both end with its worker. */
export function createWorkerAiBridges(options: WorkerAiBridgesOptions): {
  readonly agents: WorkerAgentBridge | null;
  readonly agentTasks: WorkerAgentTaskBridge | null;
} {
  const { access, contributions, requirementHost, requirements: declared, pluginId, refs, chooser } = options;
  const { post, captureWork } = options;
  // Stays undefined without a host or with an empty declaration list, so the agent bridge gets
  // either a complete set or none.
  const requirements: WorkerAgentRequirements | undefined =
    requirementHost && declared.length > 0 ? { host: requirementHost, pluginId, refs, declared, chooser } : undefined;
  // All three must hold: a plugin with `orchestrates` set but `builtin` false gets null for
  // `agents`, yet may still get a task bridge through `access`.
  const isOrchestrator = options.builtin && options.orchestrates && contributions !== null;
  const agents = isOrchestrator ? new WorkerAgentBridge({ contributions, post, captureWork, requirements }) : null;
  try {
    // The named fields come after the spread so that they override it: `access` is narrowed here,
    // and a null host becomes undefined.
    const agentTasks = access
      ? new WorkerAgentTaskBridge({ ...options, access, requirementHost: requirementHost ?? undefined })
      : null;
    return Object.freeze({ agents, agentTasks });
  } catch (error) {
    // The caller never receives the first bridge in this case, so nobody else could dispose it.
    agents?.dispose();
    throw error;
  }
}
