/** How the agent contributions of plugins come into the window's registry: of those that run, and of those that wait. */
import type { PluginTrustTier } from '#contracts/plugin-api/contracts/identity.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import type { PluginWorkerRuntime } from '../../workers/runtime/worker-runtime.ts';
import { AgentContributionError, type AgentContributionInvoke, type AgentContributionPublication } from './contract.ts';
import type { AgentContributionRegistry } from './registry.ts';

interface Owner {
  readonly id: string;
  readonly manifest: Pick<PluginManifest, 'contributes'>;
  readonly tier: PluginTrustTier;
}

type WorkerRuntime = Pick<PluginWorkerRuntime, 'agentContributions' | 'invokeAgentContribution'>;

const declarationsOf = ({ manifest }: Owner) => manifest.contributes?.agentContributions ?? [];

/** A running worker as the registry calls it. */
export function workerInvoke(runtime: WorkerRuntime): AgentContributionInvoke {
  return (localId, operation, input, { signal }) =>
    runtime.invokeAgentContribution(localId, operation, input, signal ? { signal } : {});
}

/** Refuses a plugin that has left a declared contribution without a handler. An action needs none. */
export function publishWorkerAgentContributions(
  registry: AgentContributionRegistry | undefined,
  record: Owner & { readonly runtime: WorkerRuntime },
  generation: number,
  reportFailure: (error: unknown) => void,
): Subscription | undefined {
  const contributions = declarationsOf(record);
  if (!registry || contributions.length === 0) return undefined;
  const { id: pluginId, tier, runtime } = record;
  try {
    const registered = new Set(runtime.agentContributions());
    const missing = contributions.filter(({ id, kind }) => kind !== 'agent.action@1' && !registered.has(id));
    if (missing.length > 0) {
      const ids = missing.map(({ id }) => id).join(', ');
      throw new Error(`Plugin did not register every AI contribution declared in plugin.json: ${ids}`);
    }
    return registry.publish({ pluginId, generation, contributions, tier, invoke: workerInvoke(runtime) });
  } catch (error) {
    reportFailure(error);
    throw error;
  }
}

export interface DeclaredAgentContributionPorts {
  /** Settles when the plugin runs. */
  activate(pluginId: string, localId: string): Promise<unknown>;
  liveInvoke(pluginId: string): AgentContributionInvoke | undefined;
}

/** Offers what plugins declare before they start. A call starts the plugin, and goes on to its worker. */
export function createDeclaredAgentContributions(
  registry: AgentContributionRegistry | undefined,
  ports: DeclaredAgentContributionPorts,
) {
  const published = new Map<string, { readonly source: string; readonly registration: Subscription }>();
  let sequence = 0;

  function onDemand(pluginId: string): Pick<AgentContributionPublication, 'start' | 'invoke'> {
    const refuse = (localId: string, cause?: unknown): never => {
      const message = `Plugin ${pluginId} did not start for ${localId}`;
      throw new AgentContributionError('agent_contribution_unavailable', message, cause ? { cause } : undefined);
    };
    const start = (localId: string): Promise<unknown> =>
      ports.activate(pluginId, localId).catch((error: unknown) => refuse(localId, error));
    return {
      start,
      async invoke(localId, operation, input, options) {
        await start(localId);
        const invoke = ports.liveInvoke(pluginId) ?? refuse(localId);
        return invoke(localId, operation, input, options);
      },
    };
  }

  function publish(owner: Owner): boolean {
    if (!registry) return false;
    const { id: pluginId, tier } = owner;
    const contributions = declarationsOf(owner);
    const request = {
      pluginId,
      generation: ++sequence,
      declared: true,
      contributions,
      tier,
      ...onDemand(pluginId),
    };
    try {
      published.set(pluginId, { source: JSON.stringify(contributions), registration: registry.publish(request) });
      return true;
    } catch {
      // An action whose dependency is missing. It may be there at the next sync.
      return false;
    }
  }

  return {
    get size() {
      return published.size;
    },
    sync(owners: readonly Owner[]): void {
      if (!registry) return;
      const wanted = new Map(
        owners.filter((owner) => declarationsOf(owner).length > 0).map((owner) => [owner.id, owner]),
      );
      for (const [id, { source, registration }] of published) {
        const owner = wanted.get(id);
        if (owner && JSON.stringify(declarationsOf(owner)) === source) continue;
        published.delete(id);
        registration.dispose();
      }
      // Each round may have brought what an action of the next one needs.
      for (let moved = true; moved;) {
        moved = false;
        for (const owner of wanted.values()) if (!published.has(owner.id) && publish(owner)) moved = true;
      }
    },
    dispose(): void {
      for (const { registration } of published.values()) registration.dispose();
      published.clear();
    },
  };
}
