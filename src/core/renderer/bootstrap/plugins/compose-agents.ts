import { pluginDeclaredCapabilities } from '#contracts/plugin-api/packages/capabilities.ts';
import { pluginTrustTier } from '#contracts/plugin-api/packages/admission.ts';
import { WorkerActionInventory } from '../../plugin-host/agents/contributions/action-inventory.ts';
import { adoptTrustedHostActions } from '../../plugin-host/agents/contributions/facade.ts';
import {
  createDeclaredAgentContributions,
  publishWorkerAgentContributions,
  workerInvoke,
} from '../../plugin-host/agents/contributions/publication.ts';
import { agentLedgerPort } from '../../plugin-host/agents/ledger/host-ports.ts';
import { WorkerAgentLedger } from '../../plugin-host/agents/ledger/worker-ledger.ts';
import { neutralTaskStore } from '../../plugin-host/agents/tasks/host-store.ts';
import { stageWebPreviewContext } from '../../plugin-host/agents/web-preview-staging.ts';
import { WindowAgents } from '../../plugin-host/agents/window-agents.ts';
import type { PluginHostFeature, PluginWorkerRecord } from '../../plugin-host/feature.ts';
import type { PluginHost } from '../../plugin-host/host.ts';
import type { WorkbenchServices } from '../features/contract.ts';

function orchestratesAgents({ builtin, manifest }: Pick<PluginWorkerRecord, 'builtin' | 'manifest'>): boolean {
  return builtin && pluginDeclaredCapabilities(manifest).includes('agent-orchestration');
}

/** What plugins offer to agents: of those that run, by their workers, and of those that wait, by their manifests. */
export function composeAgents(
  { hostApi, reportBackgroundError }: WorkbenchServices,
  host: PluginHost,
): PluginHostFeature & { readonly agents: WindowAgents } {
  const agents = new WindowAgents(
    host.selections,
    neutralTaskStore(hostApi, (error) => reportBackgroundError('store agent tasks', error)),
  );
  const { contributions } = agents;
  const declared = createDeclaredAgentContributions(contributions, {
    activate: (pluginId) => host.passes.ownerReady(pluginId),
    liveInvoke(pluginId) {
      const runtime = host.isActive(pluginId) ? host.runtimes.workers.get(pluginId)?.runtime : null;
      return runtime ? workerInvoke(runtime) : undefined;
    },
  });
  return {
    agents,
    ports: {
      adoptHostActions: (current, signal) => adoptTrustedHostActions(hostApi, contributions, current, signal),
      agentContext: {
        fileForAgent: (rowId, content) => agents.tasks.file(rowId, content),
        stageWebPreview: (context) =>
          stageWebPreviewContext({
            ingress: agents.tasks,
            context,
            api: hostApi.webPreview,
            principal: (pluginId) => host.runtimes.workers.get(pluginId)?.principal,
            closeResource: (resource, principal) => hostApi.closeResource(resource, principal),
          }),
      },
    },
    starting: () => agents.openProject(),
    suspended: () => agents.leaveProject(),
    worker: (worker) => ({
      ports: orchestratesAgents(worker)
        ? {
            agentLedger: worker.scope.own(
              new WorkerAgentLedger(agentLedgerPort(hostApi, worker.id, worker.principal), (message) =>
                worker.post(message),
              ),
            ),
          }
        : {},
      activated() {
        const { id, manifest, tier, generation, runtime, scope } = worker;
        const rows = manifest.contributes?.agentContributions ?? [];
        if (!runtime || rows.length === 0) return;
        const record = { id, manifest, tier, runtime };
        const registration = publishWorkerAgentContributions(contributions, record, generation, (error) =>
          host.reportFailure(
            id,
            'plugin.agents.publish',
            'plugin_agent_contributions_refused',
            'Agent contributions were refused',
            error,
          ),
        );
        if (registration) scope.own(registration);
        if (!rows.some(({ kind }) => kind === 'agent.action@1')) return;
        const inventory = scope.own(new WorkerActionInventory(contributions, id, (message) => worker.post(message)));
        inventory.start();
      },
    }),
    syncDeclared(entries) {
      declared.sync(
        entries.flatMap(({ id, manifest, builtin, attestation = 'unattested' }) =>
          manifest ? [{ id, manifest, tier: pluginTrustTier(builtin, attestation) }] : [],
        ),
      );
    },
    async dispose() {
      declared.dispose();
      await agents.dispose();
    },
  };
}
