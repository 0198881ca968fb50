/*
 * Registers the agents' features, each with a dynamic import, so that a feature's module is read
 * when it is first needed. A loader awaits the features it builds on, and that alone settles the
 * order of composition. Where a feature should come into being, `load()` is called; where its
 * absence means there is nothing to do, `loaded` is read instead. Two start hooks look on disk for
 * what earlier runs left and load features early only if they find it.
 */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { agentAutomationChannels } from '#contracts/shared/channels/agents/automations.ts';
import { agentContentChannels } from '#contracts/shared/channels/agents/content.ts';
import { agentGatewayChannels } from '#contracts/shared/channels/agents/gateway.ts';
import { agentEnvironmentChannels } from '#contracts/shared/channels/agents/environment.ts';
import { agentIdeChannels } from '#contracts/shared/channels/agents/ide.ts';
import { agentLedgerChannels } from '#contracts/shared/channels/agents/ledgers.ts';
import { agentRegistryChannels } from '#contracts/shared/channels/agents/registries.ts';
import { agentTaskChannels } from '#contracts/shared/channels/agents/tasks.ts';
import { agentWorkspaceChannels } from '#contracts/shared/channels/agents/workspaces.ts';
import { AUTOMATION_STORE_FILENAME } from '../../../agents/automations/limits.ts';
import type { AgentProductivity } from './compose-agent-productivity.ts';
import type { AgentSessions } from './compose-agent-sessions.ts';
import type { LazyFeature } from '../../feature.ts';
import type { PluginInstallation } from '../../../plugin-host/manager/installation.ts';
import type { PluginContainers } from '../compose-containers.ts';
import type { PluginResources } from '../compose-resources.ts';
import type { PluginStorage } from '../compose-storage.ts';
import type { PluginConfiguration } from '../compose-configuration.ts';
import type { GatewayReadiness } from './compose-gateway-readiness.ts';
import type { PluginProcessRights } from '../compose-process-rights.ts';
import type { NativeOperations } from '../compose-native-operations.ts';
import type { ServiceProcesses } from '../services/compose-service-processes.ts';
import type { PluginSchedules } from '../compose-schedules.ts';
import type { PluginDecoder } from '../compose-decoder.ts';
import type { PluginFeatures, PluginNeighbours } from '../feature.ts';

/** What the agents' features take of the plugins' others. */
export interface AgentFeatureParts {
  readonly installation: LazyFeature<PluginInstallation>;
  readonly containers: LazyFeature<PluginContainers>;
  readonly resources: LazyFeature<PluginResources>;
  readonly storage: LazyFeature<PluginStorage>;
  readonly configuration: LazyFeature<PluginConfiguration>;
  readonly gatewayReadiness: LazyFeature<GatewayReadiness>;
  readonly processRights: LazyFeature<PluginProcessRights>;
  readonly nativeOperations: LazyFeature<NativeOperations>;
  readonly serviceProcesses: LazyFeature<ServiceProcesses>;
  readonly schedules: LazyFeature<PluginSchedules>;
  readonly decoder: LazyFeature<PluginDecoder>;
}

/** The features of agents, one statement each. This file is read at every start, too: import only channels. */
export function joinAgentFeatures(
  plugins: PluginFeatures,
  neighbours: PluginNeighbours,
  {
    installation,
    containers,
    resources,
    storage,
    configuration,
    gatewayReadiness,
    processRights,
    nativeOperations,
    serviceProcesses,
    schedules,
    decoder,
  }: AgentFeatureParts,
): LazyFeature<AgentProductivity> {
  // Ledgers and sessions need each other. Sessions await the ledgers, so the ledgers get a way to
  // load sessions later and must not await it while composing, or each would wait for the other.
  // The arrow is needed too, because `agentSessions` is declared further down.
  const agentLedgers = plugins.lazy([agentTaskChannels, agentLedgerChannels], async (host) =>
    (await import('./compose-agent-ledgers.ts')).composeAgentLedgers(
      host,
      await installation.load(),
      serviceProcesses,
      { load: () => agentSessions.load() },
    ),
  );
  const machineGateway = plugins.lazy([agentGatewayChannels], async (host) =>
    (await import('./compose-machine-gateway.ts')).composeMachineGateway(
      host,
      await configuration.load(),
      await gatewayReadiness.load(),
      await serviceProcesses.load(),
    ),
  );
  plugins.withManager([], async ({ contexts }) => {
    const { dataPlane } = await containers.load();
    const { gatewayTrafficFamily } = await import('../../../plugin-host/integrations/machine-gateway/traffic.ts');
    // The data plane gets a function, not the traffic itself. It yields undefined until the
    // gateway has loaded, so joining the family here does not start the gateway.
    dataPlane.join(gatewayTrafficFamily(() => machineGateway.loaded?.traffic));
    return {
      provides: {
        // Before anybody has used the gateway there is nothing to bring along.
        reevaluateGatewayProject: async (ownerId) =>
          await contexts.outside(() => machineGateway.loaded?.service.projectChanged(ownerId)),
      },
    };
  });
  plugins.withManager([agentRegistryChannels], async (host) =>
    (await import('./compose-agent-registries.ts')).composeAgentRegistries(
      host,
      (await containers.load()).dataPlane,
      await configuration.load(),
      await storage.load(),
    ),
  );
  // A window asks it of an assistant's breakpoints, whether or not an agent has used the tools.
  plugins.withManager([], async (host) => ({
    provides: {
      // The module and the ledgers are loaded by the first question, not at start. An owner is
      // built for each question and then dropped.
      debugTaskOwner: async (...question) => {
        const { createIdeDebugTaskOwner } = await import('../../../agents/ide/debug/task-owner.ts');
        const { agentLedgerOwners, ledgers } = await agentLedgers.load();
        const owner = createIdeDebugTaskOwner({
          contexts: host.contexts,
          workspaceRoot: (folder) => host.access.workspaceRoot(folder),
          ledgerOwners: agentLedgerOwners,
          readLedger: (pluginId) => ledgers.read(pluginId),
          // Left as a function, so the service processes load only if the answer needs the
          // attempts.
          attempts: async () => (await serviceProcesses.load()).services.gatewayAttempts,
        });
        return await owner(...question);
      },
    },
  }));
  const agentContent = plugins.lazy([agentContentChannels], async (host) =>
    (await import('./compose-agent-content.ts')).composeAgentContent(
      host,
      await agentLedgers.load(),
      await resources.load(),
    ),
  );
  // Has no channels of its own; here it is loaded by the workspaces alone.
  const agentContainment = plugins.lazy([], async (host) =>
    (await import('./compose-agent-containment.ts')).composeAgentContainment(host),
  );
  const agentWorkspaces = plugins.lazy([agentWorkspaceChannels], async (host) =>
    (await import('./compose-agent-workspaces.ts')).composeAgentWorkspaces(
      host,
      await agentContent.load(),
      await agentLedgers.load(),
      await resources.load(),
      await processRights.load(),
      await agentContainment.load(),
    ),
  );
  // The result is not kept, since no feature below builds on it. Service processes are passed on
  // unloaded, unlike the others, so opening the IDE tools does not load them by itself.
  plugins.lazy([agentIdeChannels], async (host) =>
    (await import('./compose-agent-ide.ts')).composeAgentIde(host, {
      ...neighbours,
      agentLedgers: await agentLedgers.load(),
      agentWorkspaces: await agentWorkspaces.load(),
      resources: await resources.load(),
      serviceProcesses,
    }),
  );
  // What a crash left of agents' workspaces is settled before anybody asks for them.
  plugins.withManager([], async ({ userDataDirectory }) => ({
    // Loading is enough, because composing the workspaces starts their recovery. Without the
    // folder nothing is loaded. The name must stay that of the workspace store, or leftovers would
    // wait until somebody asks for a workspace.
    onStarted: () =>
      existsSync(path.join(userDataDirectory, 'agent-workspaces')) ? agentWorkspaces.load() : undefined,
  }));
  // The type is written out because this feature and the ledgers refer to each other, which
  // TypeScript may be unable to infer. `decoder` is wrapped so that the real one loads with the
  // first task and not with the sessions.
  const agentSessions: LazyFeature<AgentSessions> = plugins.lazy([], async (host) =>
    (await import('./compose-agent-sessions.ts')).composeAgentSessions(host, {
      ledgers: await agentLedgers.load(),
      content: await agentContent.load(),
      workspaces: await agentWorkspaces.load(),
      resources: await resources.load(),
      native: await nativeOperations.load(),
      serviceProcesses: await serviceProcesses.load(),
      decoder: { run: async (task) => (await decoder.load()).lanes.run(task) },
    }),
  );
  // Loading this brings in the ledgers, the sessions and the schedules, which is why the start
  // hook below does so only when there are automations.
  const agentProductivity: LazyFeature<AgentProductivity> = plugins.lazy([agentAutomationChannels], async (host) =>
    (await import('./compose-agent-productivity.ts')).composeAgentProductivity(host, {
      ledgers: await agentLedgers.load(),
      sessions: await agentSessions.load(),
      schedules: await schedules.load(),
    }),
  );
  plugins.lazy([agentEnvironmentChannels], async (host) =>
    (await import('./compose-agent-environment.ts')).composeAgentEnvironment(
      host,
      await agentLedgers.load(),
      await resources.load(),
      await processRights.load(),
    ),
  );
  plugins.withManager([], async ({ userDataDirectory }) => {
    // Looks at the disk when called, so the start hook sees the state at that time and not at
    // registration.
    const hasAutomations = (): boolean => existsSync(path.join(userDataDirectory, AUTOMATION_STORE_FILENAME));
    return {
      provides: {
        // A plugin's first call loads them, with the guard of those that automations start.
        async callAgentSessionsService(...call) {
          // Awaited before the sessions are called, though they alone could answer. A call that
          // skipped this could run before the guard is there. If this load fails, the call fails
          // with it.
          await agentProductivity.load();
          return (await agentSessions.load()).sessions.call(...call);
        },
        // Without loaded automations this does nothing. The result is discarded, so the caller
        // does not wait for it.
        reconcileAutomations: (page) => void agentProductivity.loaded?.reconcile(page),
        // The person may commit before anything else has needed the agents' tasks.
        async attributeGitCommit(...commit) {
          // With no ledgers on disk there is no task to credit, so the commit is answered with
          // null and nothing is loaded.
          if (!existsSync(path.join(userDataDirectory, 'agent-ledgers'))) return null;
          // Ledgers that fail to load also give null, so they do not fail the person's commit. An
          // error thrown by the attribution itself is not caught here and reaches the caller.
          const ledgers = await agentLedgers.load().catch(() => null);
          // The fallback covers both a failed load and an attribution without a result, so callers
          // see null and not undefined.
          return (await ledgers?.attributeGitCommit(...commit)) ?? null;
        },
      },
      // What the person has enabled goes on without them.
      onStarted: () => (hasAutomations() ? agentProductivity.load() : undefined),
    };
  });
  // Callers get this one feature; the others are reached through their channels and the functions
  // provided above.
  return agentProductivity;
}
