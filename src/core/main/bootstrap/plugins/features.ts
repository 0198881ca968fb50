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
import {
  pluginHostServiceCallChannels,
  pluginHostServiceStatusChannels,
} from '#contracts/shared/channels/plugins/host-services.ts';
import { pluginConfigTargetChannels } from '#contracts/shared/channels/plugins/config.ts';
import {
  pluginContainerChannels,
  pluginContainerProbeChannels,
} from '#contracts/shared/channels/plugins/containers.ts';
import { pluginDecoderChannels } from '#contracts/shared/channels/plugins/decoder.ts';
import { pluginHttpChannels, pluginNetworkChannels } from '#contracts/shared/channels/plugins/http.ts';
import { pluginToolRelinkChannels } from '#contracts/shared/channels/plugins/relinks.ts';
import {
  pluginNativeChannels,
  pluginServiceProcessChannels,
  textStreamProducerChannels,
} from '#contracts/shared/channels/plugins/processes.ts';
import { pluginHealthChannels, pluginSelectionChannels } from '#contracts/shared/channels/plugins/updates.ts';
import {
  pluginResourceChannels,
  pluginRootChannels,
  pluginTargetChannels,
} from '#contracts/shared/channels/plugins/resources.ts';
import { pluginScheduleChannels } from '#contracts/shared/channels/plugins/schedules.ts';
import { pluginServiceSessionChannels } from '#contracts/shared/channels/plugins/service-sessions.ts';
import {
  pluginSecretChannels,
  pluginStorageChannels,
  pluginStorageSessionChannels,
} from '#contracts/shared/channels/plugins/storage.ts';
import { productCompatibilityChannels } from '#contracts/shared/channels/product.ts';
import {
  pluginServiceControlChannels,
  pluginServiceRefChannels,
  pluginSubscriptionSourceChannels,
} from '#contracts/shared/channels/plugins/services.ts';
import { pluginTunnelChannels } from '#contracts/shared/channels/plugins/tunnels.ts';
import { remoteStagingChannels, sidecarTransferChannels } from '#contracts/shared/channels/plugins/transfers.ts';
import { pluginVisualChannels } from '#contracts/shared/channels/plugins/visuals.ts';
import { pluginWorkerChannels } from '#contracts/shared/channels/plugins/workers.ts';
import { pluginInstallChannels, pluginManagerChannels } from '#contracts/shared/channels/plugins/plugins.ts';
import { AUTOMATION_STORE_FILENAME } from '../../agents/automations/limits.ts';
import type { LazyFeature } from '../feature.ts';
import type { AgentProductivity } from './agents/compose-agent-productivity.ts';
import type { AgentSessions } from './agents/compose-agent-sessions.ts';
import type { TunnelsFeature } from './services/compose-tunnels.ts';
import type { PluginFeatures, PluginNeighbours, ProductNeighbours } from './feature.ts';

/** The features of the plugin host, one statement each. This file is read at every start: import only channels. */
export function joinPluginFeatures(
  plugins: PluginFeatures,
  neighbours: PluginNeighbours,
  automation: boolean,
): ProductNeighbours {
  const { workflow } = neighbours;
  plugins.lazy([pluginManagerChannels, productCompatibilityChannels], async (host) =>
    (await import('./compose-manager-channels.ts')).composeManagerChannels(host),
  );
  const installation = plugins.withManager([pluginInstallChannels], async (host) =>
    (await import('./packages/compose-installation.ts')).composeInstallation(host),
  );
  const packageLeases = plugins.withManager([], async () =>
    (await import('./packages/compose-package-leases.ts')).composePackageLeases(),
  );
  const selections = plugins.withManager([pluginSelectionChannels], async (host) =>
    (await import('./packages/compose-selections.ts')).composeSelections(host),
  );
  plugins.withManager([pluginHealthChannels], async (host) =>
    (await import('./packages/compose-update-evidence.ts')).composeUpdateEvidence(
      host,
      await installation.load(),
      (await selections.load()).selections,
    ),
  );
  const migration = plugins.withManager([], async (host) =>
    (await import('./packages/compose-migration.ts')).composeMigration(host, await installation.load()),
  );
  plugins.withManager([], async (host) =>
    (await import('./packages/compose-removal.ts')).composeRemoval(
      host,
      await installation.load(),
      (await migration.load()).runtime,
      (await processRights.load()).listeners,
    ),
  );
  plugins.lazy([pluginWorkerChannels], async (host) =>
    (await import('./compose-worker-channels.ts')).composeWorkerChannels(host),
  );
  const containerChannels = [pluginContainerChannels, ...(automation ? [pluginContainerProbeChannels] : [])];
  const containers = plugins.withManager(containerChannels, async (host) =>
    (await import('./compose-containers.ts')).composeContainers(host),
  );
  const resources = plugins.withManager(
    [pluginRootChannels, pluginResourceChannels, pluginTargetChannels],
    async (host) =>
      (await import('./compose-resources.ts')).composeResources(host, (await containers.load()).dataPlane),
  );
  plugins.withManager([], async (host) =>
    (await import('./compose-activation-preparation.ts')).composeActivationPreparation(
      host,
      (await containers.load()).supervisor,
    ),
  );
  plugins.withManager([], async (host) => {
    const session = host.pluginStartup.pluginDevelopment;
    if (!session) return {};
    const { composeDevelopment } = await import('./packages/compose-development.ts');
    return composeDevelopment(host, session, await containers.load(), async () => {
      await whole.load();
      return (await installation.load()).installer;
    });
  });
  const dataSessions = plugins.withManager([], async (host) =>
    (await import('./compose-data-sessions.ts')).composeDataSessions(
      host,
      await resources.load(),
      (await containers.load()).dataPlane,
      workflow,
    ),
  );
  const decoder = plugins.lazy([pluginDecoderChannels], async (host) =>
    (await import('./compose-decoder.ts')).composeDecoder(host, (await resources.load()).actors),
  );
  const whole = plugins.lazy([], async () => ({}));
  const toolRelinks = plugins.lazy([pluginToolRelinkChannels], async (host) =>
    (await import('./packages/compose-tool-relinks.ts')).composeToolRelinks(host),
  );
  const processRights = plugins.withManager([], async (host) =>
    (await import('./compose-process-rights.ts')).composeProcessRights(host),
  );
  const storage = plugins.withManager(
    [pluginStorageChannels, pluginSecretChannels, pluginStorageSessionChannels],
    async (host) =>
      (await import('./compose-storage.ts')).composeStorage(
        host,
        (await containers.load()).dataPlane,
        await resources.load(),
        (await processRights.load()).hooks,
      ),
  );
  const schedules = plugins.withManager([pluginScheduleChannels], async (host) => {
    // Updates ask about them.
    await installation.load();
    const { composeSchedules } = await import('./compose-schedules.ts');
    return composeSchedules(host, await containers.load(), async (...run) =>
      (await agentProductivity.load()).runAutomation(...run),
    );
  });
  const http = plugins.withManager([pluginNetworkChannels, pluginHttpChannels], async (host) =>
    (await import('./services/compose-http.ts')).composeHttp(host, {
      dataPlane: (await containers.load()).dataPlane,
      resources: await resources.load(),
      storage: await storage.load(),
      dataSessions: await dataSessions.load(),
      schedules: (await schedules.load()).schedules,
      decoder: { run: async (task) => (await decoder.load()).lanes.run(task) },
      nativeOperations: () => nativeOperations.load(),
    }),
  );
  plugins.withManager([], async (host) =>
    (await import('./compose-utility-processes.ts')).composeUtilityProcesses(host, (await processRights.load()).hooks),
  );
  const configuration = plugins.withManager([], async (host) =>
    (await import('./compose-configuration.ts')).composeConfiguration(host),
  );
  const configPublication = plugins.withManager([], async (host) =>
    (await import('./compose-config-publication.ts')).composeConfigPublication(host, await configuration.load()),
  );
  plugins.withManager([], async (host) =>
    (await import('./compose-config-automation.ts')).composeConfigAutomation(
      host,
      await configuration.load(),
      await configPublication.load(),
      await installation.load(),
    ),
  );
  const gatewayReadiness = plugins.withManager([], async (host) =>
    (await import('./agents/compose-gateway-readiness.ts')).composeGatewayReadiness(host, await configuration.load()),
  );
  const nativeOperations = plugins.lazy([pluginNativeChannels, textStreamProducerChannels], async (host) =>
    (await import('./compose-native-operations.ts')).composeNativeOperations(
      host,
      await processRights.load(),
      await resources.load(),
      (await toolRelinks.load()).relinks,
    ),
  );
  const serviceProcesses = plugins.lazy([pluginServiceProcessChannels], async (host) =>
    (await import('./services/compose-service-processes.ts')).composeServiceProcesses(
      host,
      await processRights.load(),
      await nativeOperations.load(),
      (await packageLeases.load()).leases,
    ),
  );
  plugins.withManager([remoteStagingChannels, sidecarTransferChannels], async (host) =>
    (await import('./services/compose-sidecar-transfers.ts')).composeSidecarTransfers(host, {
      installation: await installation.load(),
      resources: await resources.load(),
      hooks: (await processRights.load()).hooks,
      serviceProcesses,
    }),
  );
  plugins.lazy([pluginVisualChannels], async (host) =>
    (await import('./compose-visuals.ts')).composeVisuals(host, await resources.load(), async (task) =>
      (await decoder.load()).lanes.run(task),
    ),
  );
  const agentLedgers = plugins.lazy([agentTaskChannels, agentLedgerChannels], async (host) =>
    (await import('./agents/compose-agent-ledgers.ts')).composeAgentLedgers(
      host,
      await installation.load(),
      serviceProcesses,
      { load: () => agentSessions.load() },
    ),
  );
  const machineGateway = plugins.lazy([agentGatewayChannels], async (host) =>
    (await import('./agents/compose-machine-gateway.ts')).composeMachineGateway(
      host,
      await configuration.load(),
      await gatewayReadiness.load(),
      await serviceProcesses.load(),
    ),
  );
  plugins.withManager([], async ({ contexts }) => {
    const { dataPlane } = await containers.load();
    const { gatewayTrafficFamily } = await import('../../plugin-host/integrations/machine-gateway/traffic.ts');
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
    (await import('./agents/compose-agent-registries.ts')).composeAgentRegistries(
      host,
      (await containers.load()).dataPlane,
      await configuration.load(),
      await storage.load(),
    ),
  );
  // A window asks it of an assistant's breakpoints, whether or not an agent has used the tools.
  plugins.withManager([], async (host) => ({
    provides: {
      debugTaskOwner: async (...question) => {
        const { createIdeDebugTaskOwner } = await import('../../agents/ide/debug/task-owner.ts');
        const { agentLedgerOwners, ledgers } = await agentLedgers.load();
        const owner = createIdeDebugTaskOwner({
          contexts: host.contexts,
          workspaceRoot: (folder) => host.access.workspaceRoot(folder),
          ledgerOwners: agentLedgerOwners,
          readLedger: (pluginId) => ledgers.read(pluginId),
          attempts: async () => (await serviceProcesses.load()).services.gatewayAttempts,
        });
        return await owner(...question);
      },
    },
  }));
  const agentContent = plugins.lazy([agentContentChannels], async (host) =>
    (await import('./agents/compose-agent-content.ts')).composeAgentContent(
      host,
      await agentLedgers.load(),
      await resources.load(),
    ),
  );
  const agentContainment = plugins.lazy([], async (host) =>
    (await import('./agents/compose-agent-containment.ts')).composeAgentContainment(host),
  );
  const agentWorkspaces = plugins.lazy([agentWorkspaceChannels], async (host) =>
    (await import('./agents/compose-agent-workspaces.ts')).composeAgentWorkspaces(
      host,
      await agentContent.load(),
      await agentLedgers.load(),
      await resources.load(),
      await processRights.load(),
      await agentContainment.load(),
    ),
  );
  plugins.lazy([agentIdeChannels], async (host) =>
    (await import('./agents/compose-agent-ide.ts')).composeAgentIde(host, {
      ...neighbours,
      agentLedgers: await agentLedgers.load(),
      agentWorkspaces: await agentWorkspaces.load(),
      resources: await resources.load(),
      serviceProcesses,
    }),
  );
  // What a crash left of agents' workspaces is settled before anybody asks for them.
  plugins.withManager([], async ({ userDataDirectory }) => ({
    onStarted: () =>
      existsSync(path.join(userDataDirectory, 'agent-workspaces')) ? agentWorkspaces.load() : undefined,
  }));
  const agentSessions: LazyFeature<AgentSessions> = plugins.lazy([], async (host) =>
    (await import('./agents/compose-agent-sessions.ts')).composeAgentSessions(host, {
      ledgers: await agentLedgers.load(),
      content: await agentContent.load(),
      workspaces: await agentWorkspaces.load(),
      resources: await resources.load(),
      native: await nativeOperations.load(),
      serviceProcesses: await serviceProcesses.load(),
      decoder: { run: async (task) => (await decoder.load()).lanes.run(task) },
    }),
  );
  const agentProductivity: LazyFeature<AgentProductivity> = plugins.lazy([agentAutomationChannels], async (host) =>
    (await import('./agents/compose-agent-productivity.ts')).composeAgentProductivity(host, {
      ledgers: await agentLedgers.load(),
      sessions: await agentSessions.load(),
      schedules: await schedules.load(),
    }),
  );
  plugins.lazy([agentEnvironmentChannels], async (host) =>
    (await import('./agents/compose-agent-environment.ts')).composeAgentEnvironment(
      host,
      await agentLedgers.load(),
      await resources.load(),
      await processRights.load(),
    ),
  );
  plugins.withManager([], async ({ userDataDirectory }) => {
    const hasAutomations = (): boolean => existsSync(path.join(userDataDirectory, AUTOMATION_STORE_FILENAME));
    return {
      provides: {
        // A plugin's first call loads them, with the guard of those that automations start.
        async callAgentSessionsService(...call) {
          await agentProductivity.load();
          return (await agentSessions.load()).sessions.call(...call);
        },
        reconcileAutomations: (page) => void agentProductivity.loaded?.reconcile(page),
        // The person may commit before anything else has needed the agents' tasks.
        async attributeGitCommit(...commit) {
          if (!existsSync(path.join(userDataDirectory, 'agent-ledgers'))) return null;
          const ledgers = await agentLedgers.load().catch(() => null);
          return (await ledgers?.attributeGitCommit(...commit)) ?? null;
        },
      },
      // What the person has enabled goes on without them.
      onStarted: () => (hasAutomations() ? agentProductivity.load() : undefined),
    };
  });
  const hostServices = plugins.lazy([pluginHostServiceCallChannels], async (host) =>
    (await import('./services/compose-host-services.ts')).composeHostServices(host),
  );
  plugins.lazy([pluginHostServiceStatusChannels], async (host) =>
    (await import('./services/compose-host-service-status.ts')).composeHostServiceStatus(
      host,
      (await hostServices.load()).codecs,
    ),
  );
  plugins.lazy([pluginConfigTargetChannels], async (host) =>
    (await import('./compose-config-targets.ts')).composeConfigTargets(host),
  );
  const serviceControl = plugins.withManager([pluginServiceControlChannels, pluginServiceRefChannels], async (host) =>
    (await import('./services/compose-service-control.ts')).composeServiceControl(host, await resources.load()),
  );
  const services = plugins.withManager([pluginServiceSessionChannels], async (host) =>
    (await import('./services/compose-services.ts')).composeServices(
      host,
      await containers.load(),
      await selections.load(),
      await serviceControl.load(),
      await processRights.load(),
      () => tunnels,
    ),
  );
  const tunnels: LazyFeature<TunnelsFeature> = plugins.lazy([pluginTunnelChannels], async (host) =>
    (await import('./services/compose-tunnels.ts')).composeTunnels(
      host,
      await processRights.load(),
      (await services.load()).services,
    ),
  );
  plugins.withManager([pluginSubscriptionSourceChannels], async (host) =>
    (await import('./services/compose-subscriptions.ts')).composeSubscriptions(
      host,
      (await containers.load()).dataPlane,
      await resources.load(),
    ),
  );
  return { http, storage, processRights, hostServices };
}
