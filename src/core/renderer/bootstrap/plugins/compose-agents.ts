/*
 * Joins the agents of the window to the plugin host as one feature. Manifests reach the
 * contribution registry through syncDeclared, and a call to a declared row can start its plugin; a
 * worker that has activated publishes its rows into the same registry. A worker gets its bridges
 * first, most of them owned by its scope, and publishes only when activated runs. The agents open
 * with the project, leave it on suspension and are disposed of with the feature.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { pluginTrustTier } from '#contracts/plugin-api/packages/admission.ts';
import { pluginDeclaredPanels } from '#contracts/plugin-api/views/declarations.ts';
import type { PlatformId } from '#core/shared/platform/workspace-path.ts';
import { runEditorAiOperation } from '../../plugin-host/agents/editor-ai/operation.ts';
import { createEditorAiSessionBridge } from '../../plugin-host/agents/editor-ai/sessions.ts';
import { WorkerActionInventory } from '../../plugin-host/agents/contributions/action-inventory.ts';
import {
  adoptTrustedHostActions,
  createAgentContributionsFacade,
} from '../../plugin-host/agents/contributions/facade.ts';
import {
  createDeclaredAgentContributions,
  publishWorkerAgentContributions,
  workerInvoke,
} from '../../plugin-host/agents/contributions/publication.ts';
import { contributionWorkWitness } from '../../plugin-host/agents/contributions/work-witness.ts';
import { agentContentPort, agentLedgerPort } from '../../plugin-host/agents/ledger/host-ports.ts';
import { WorkerAgentLedger } from '../../plugin-host/agents/ledger/worker-ledger.ts';
import { orchestratesAgents } from '../../plugin-host/agents/providers/agent-plugins.ts';
import { activateAutomationDelivery } from '../../plugin-host/agents/providers/automation-delivery.ts';
import { capturedAgentProviderPort } from '../../plugin-host/agents/providers/providers.ts';
import type { OpenPluginView } from '../../plugin-host/agents/providers/task-views.ts';
import { agentProviderChooser, pluginLabelEntries } from '../../plugin-host/agents/requirements/provider-dialogs.ts';
import { agentTaskConsentPort } from '../../plugin-host/agents/tasks/consent-port.ts';
import { neutralTaskStore } from '../../plugin-host/agents/tasks/host-store.ts';
import { stageWebPreviewContext } from '../../plugin-host/agents/web-preview-staging.ts';
import { WindowAgents } from '../../plugin-host/agents/window-agents.ts';
import { createWorkerAiBridges } from '../../plugin-host/agents/worker-bridges.ts';
import type { PluginHostFeature, PluginWorkerRecord, PluginWorkerStart } from '../../plugin-host/feature.ts';
import type { PluginHost } from '../../plugin-host/host.ts';
import type { PluginWorkerPorts } from '../../plugin-host/workers/request.ts';
import { workReporter } from '../../plugin-host/workers/work-reports.ts';
import type { WorkbenchServices } from '../features/contract.ts';
import { createAgentPluginChoice } from './agent-plugin-choice.ts';

/**
 * The return type never lets this stand in for whatever function the facade asks for; a call to it
 * always throws.
 */
function builtinOnly(): never {
  throw new Error('agent_orchestration_builtin_only');
}

/** What plugins offer to agents: of those that run, by their workers, and of those that wait, by their manifests. */
export function composeAgents(
  services: WorkbenchServices,
  host: PluginHost,
): PluginHostFeature & { readonly agents: WindowAgents } {
  const { hostApi, docks, tabs, reportBackgroundError, runBackground } = services;
  const choice = createAgentPluginChoice(services, host);
  const { internals, runtimes, selections } = host;
  const principal = (pluginId: string) => runtimes.workers.get(pluginId)?.principal;
  // Answers whether anything was opened. A declared tab is tried first and then a side panel,
  // whose id joins plugin and view: view board of plugin crew is shown as 'crew:board'. Without a
  // worker there is no manifest to find a panel in.
  const openView: OpenPluginView = async (pluginId, view, params, takesFocus) => {
    const worker = runtimes.workers.get(pluginId);
    if (await worker?.ports.views?.facets.tabs?.openDeclaredTab(view, params, takesFocus)) return true;
    const isPanel = pluginDeclaredPanels(worker?.manifest).some(({ id }) => id === view);
    if (isPanel) docks.sidePanels.show(`${pluginId}:${view}`, takesFocus);
    return isPanel;
  };
  const agents = new WindowAgents(
    {
      selections,
      gateway: hostApi,
      principal,
      openView,
      agentPlugins: choice.plugins,
    },
    neutralTaskStore(hostApi, (error) => reportBackgroundError('store agent tasks', error)),
  );
  const { contributions } = agents;
  // The agents need the choice when they are made, and the choice needs the registry that the
  // agents bring. So the choice is made first and linked to the registry here.
  choice.follow(contributions);
  const editorAi = createEditorAiSessionBridge({
    api: hostApi,
    ingress: agents.tasks,
    worker: (pluginId) => runtimes.workers.get(pluginId),
    internals: {
      // Reads the text from the open editor, so unsaved changes are in it. Without a tab or an
      // editor for the path there is no snapshot, and a tab without a known revision counts as
      // revision 0.
      fileDocumentSnapshot(path) {
        const tab = tabs.groups.findFileTab(path)?.tab;
        const editor = tab && tabs.sessions.getEditor(tab.id);
        return editor && { text: editor.getDoc(), revision: tabs.persistence.getRevision(tab.id) ?? 0 };
      },
    },
  });
  const automations = activateAutomationDelivery(
    hostApi.agentAutomations,
    capturedAgentProviderPort(contributions, choice.plugins),
    (id, code) => runBackground('refuse an automation', () => hostApi.agentAutomations.refuse(id, code)),
    (offering) => {
      // One offering plugin that has not failed is enough, and nothing is revived. With a and b
      // offering and only a failed, b is left to take the automation. An empty offering goes on to
      // the search below.
      if (offering.some((id) => !host.failures.has(id))) return null;
      // Searches all failures and not just the offering, since a plugin that failed to start may
      // have no rows left to be found by. Plugins that do not run agents, or are denied them, stay
      // as they are.
      const failed = [...host.failures.keys()].filter((id) => {
        const entry = host.deferred.plan.entry(id);
        return entry && orchestratesAgents(entry) && !entry.agentsDenied;
      });
      // Null says that there is nothing to wait for. Otherwise the promise covers every revival,
      // and one that rejects makes the whole promise reject.
      return failed.length === 0 ? null : Promise.all(failed.map((id) => host.revivals.revive(id)));
    },
  );
  const facade = createAgentContributionsFacade(contributions, true, builtinOnly, true);
  // The workers are handed over as the live map, and a reporter is made for the owner at the time
  // of each report.
  const captureWork = (canonicalId: string) =>
    contributionWorkWitness(
      contributions,
      { workers: runtimes.workers, report: (owner, ...work) => workReporter(hostApi, owner)(...work) },
      canonicalId,
    );

  /** Most plugins have none. */
  function bridgesOf(worker: PluginWorkerRecord, { prerequisites }: PluginWorkerStart): PluginWorkerPorts {
    const { id: pluginId, builtin, manifest, principal: own, scope, refs, actions } = worker;
    const { agentTaskAccess: access, agentRequirements: requirements = [] } = manifest.contributes ?? {};
    const { agentTaskPrincipal: installationId, agentTaskConsent: consent } = prerequisites;
    const orchestrates = orchestratesAgents(worker);
    const labels = pluginLabelEntries(hostApi, host.features.ports.nativeServices);
    const { agents: bridge, agentTasks } = createWorkerAiBridges({
      builtin,
      orchestrates,
      contributions: facade,
      captureWork,
      requirementHost: agents.agentRequirements(),
      requirements,
      chooser: agentProviderChooser(pluginId, internals, labels),
      ingress: agents.tasks,
      execution: agents.execution,
      views: agents.views,
      pluginId,
      installationId,
      access,
      refs,
      actions,
      consent,
      consentPort: agentTaskConsentPort(hostApi, own, installationId),
      gatewayAttempt: orchestrates
        ? {
            // The worker's own principal is put in front here, so the bridge passes on only what
            // belongs to the attempt.
            bind: (...attempt) => hostApi.agentGatewayAttemptBind(own, ...attempt),
            revoke: (admission) => hostApi.agentGatewayAttemptRevoke(own, admission),
          }
        : undefined,
      locateRoot: (root) => hostApi.workspaceRootLocation(root as PluginRef, own),
      platform: hostApi.platform as PlatformId,
      post: (message) => worker.post(message),
    });
    // Spreading undefined or false adds nothing, so a port that a worker does not get is missing
    // from the result altogether. Bridges given to the scope end with the worker and need no
    // disposal here.
    return {
      ...(bridge && { agents: scope.own(bridge) }),
      ...(agentTasks && { agentTasks: scope.own(agentTasks) }),
      ...(orchestrates && {
        agentContent: agentContentPort(hostApi, own),
        agentLedger: scope.own(
          new WorkerAgentLedger(agentLedgerPort(hostApi, pluginId, own), (message) => worker.post(message)),
        ),
      }),
    };
  }
  const declared = createDeclaredAgentContributions(contributions, {
    async activate(...contribution) {
      // A call can arrive before the plugins of the window are prepared, so the activation waits
      // for that first.
      await host.passes.prepared();
      await host.deferred.activateForAgent(...contribution);
    },
    // Looked up at each call, because workers come and go while the declaration stays. A plugin
    // that is not active, or has no runtime, gives undefined.
    liveInvoke(pluginId) {
      const runtime = host.isActive(pluginId) ? host.runtimes.workers.get(pluginId)?.runtime : null;
      return runtime ? workerInvoke(runtime) : undefined;
    },
  });
  return {
    agents,
    ports: {
      adoptHostActions: (current, signal) => adoptTrustedHostActions(hostApi, contributions, current, signal),
      coreIdeTasks: () => agents.coreIdeTaskPorts(),
      editorAi: {
        operation: (input, { path, document, ai, reportBlocked }) =>
          runEditorAiOperation({ declaration: ai, document, host: editorAi, path, report: reportBlocked }, input),
        onDidChange(path, listener) {
          const subscription = editorAi.subscribe(path, listener);
          return () => subscription.dispose();
        },
      },
      agentContext: {
        fileForAgent: (...given) => agents.tasks.file(...given),
        hasAgentFor: (rowId) => agents.tasks.eligible(rowId).length > 0,
        stageWebPreview: (context) =>
          stageWebPreviewContext({
            ingress: agents.tasks,
            context,
            api: hostApi.webPreview,
            principal,
            closeResource: (resource, principal) => hostApi.closeResource(resource, principal),
          }),
      },
    },
    starting: () => agents.openProject(),
    suspended: () => agents.leaveProject(),
    worker: (worker, start) => ({
      ports: bridgesOf(worker, start),
      // The fields are read from the worker now and not when its ports were made, because runtime
      // and ports are filled in between.
      activated() {
        const { id, manifest, tier, generation, runtime, scope, ports } = worker;
        const rows = manifest.contributes?.agentContributions ?? [];
        // Stands before the early return, so that a plugin that runs agents is served even when it
        // offers no rows itself.
        ports.agents?.publish();
        if (!runtime || rows.length === 0) return;
        const record = { id, manifest, tier, runtime };
        // A refusal is reported as a failure of this plugin.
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
        // The plugin that runs agents is told of everybody's.
        if (ports.agents || !rows.some(({ kind }) => kind === 'agent.action@1')) return;
        // Reached only by a plugin that offers an action and does not run agents; one with nothing
        // but tools gets no inventory. It comes after the publishing above, so the plugin's own
        // rows, unless refused, are already in the registry.
        const inventory = scope.own(new WorkerActionInventory(contributions, id, (message) => worker.post(message)));
        inventory.start();
      },
    }),
    syncDeclared(entries) {
      // Comes before the sync, which can change the registry: its followers then ask for
      // candidates and names, and these must already fit the new entries.
      choice.allow(entries);
      // Entries without a manifest drop out, and an entry that carries no attestation is ranked as
      // unattested.
      declared.sync(
        entries.flatMap(({ id, manifest, builtin, attestation = 'unattested' }) =>
          manifest ? [{ id, manifest, tier: pluginTrustTier(builtin, attestation) }] : [],
        ),
      );
    },
    // The automations are let go here, since dispose below takes only the declared rows and the
    // agents.
    stopping: () => automations.dispose(),
    async dispose() {
      // The declared rows sit in the registry of the agents, so they are withdrawn while it still
      // stands.
      declared.dispose();
      await agents.dispose();
    },
  };
}
