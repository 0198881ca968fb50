/*
 * Declares the features of the plugin host and how they depend on one another. Each statement
 * gives channel families and a callback, which imports its module only when the feature loads. A
 * callback awaits `load()` on the features it builds on and hands their parts to the compose
 * function. Features that load with the manager receive lazy ones as handles or functions, since
 * awaiting one while composing would leave each waiting for the other. Callbacks may name
 * constants declared further down, provided that none runs before `joinPluginFeatures` has passed
 * those declarations.
 */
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
import type { LazyFeature } from '../feature.ts';
import type { TunnelsFeature } from './services/compose-tunnels.ts';
import { joinAgentFeatures } from './agents/features.ts';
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
  // An empty list means that no channel belongs to this feature: it loads with the manager, and
  // others reach it through the handle.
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
  // `processRights` is declared further down. That works because the name is read when the
  // callback runs; the same name used directly in this statement would throw.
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
  // The probe channels exist only under automation. With `automation` false the list is just
  // `pluginContainerChannels`, so the probes have no feature behind them.
  const containerChannels = [pluginContainerChannels, ...(automation ? [pluginContainerProbeChannels] : [])];
  const containers = plugins.withManager(containerChannels, async (host) =>
    (await import('./compose-containers.ts')).composeContainers(host),
  );
  // Containers come first because resources are offered to them over their data plane. Much of
  // what follows awaits this feature, so it must not await any of its dependents in return, or
  // neither would finish.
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
    // Without a development session the feature is empty, and its module is not even imported.
    if (!session) return {};
    const { composeDevelopment } = await import('./packages/compose-development.ts');
    return composeDevelopment(host, session, await containers.load(), async () => {
      // This runs when the development feature asks for the installer, not while it is composed.
      // Awaited during composition, `whole` would never load, because a lazy feature waits for
      // this one.
      await whole.load();
      return (await installation.load()).installer;
    });
  });
  // `workflow` is passed as an unloaded handle, so that starting the plugin host does not load the
  // developer workflow with it.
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
  // It has no channels and does nothing itself. As a lazy feature it loads only after those that
  // load with the manager, so awaiting it means waiting until they are all there.
  const whole = plugins.lazy([], async () => ({}));
  const toolRelinks = plugins.lazy([pluginToolRelinkChannels], async (host) =>
    (await import('./packages/compose-tool-relinks.ts')).composeToolRelinks(host),
  );
  const processRights = plugins.withManager([], async (host) =>
    (await import('./compose-process-rights.ts')).composeProcessRights(host),
  );
  // Storage fills in the hooks that process rights created, so it needs that very object and not
  // one of its own. The data plane and the resources are loaded first for the same reason: storage
  // joins the one and reads through the other.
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
    // The agent features are loaded when a run arrives, not when schedules are composed.
    // `agentProductivity` is declared further down, which is fine as long as no run comes before
    // that statement.
    return composeSchedules(host, await containers.load(), async (...run) =>
      (await agentProductivity.load()).runAutomation(...run),
    );
  });
  // Most dependencies are awaited, as they too load with the manager. The decoder and the native
  // operations are lazy, so they are given as functions that load them at the first use.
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
  // Publication builds on the configuration, and the automation below on both. Each awaits only
  // what stands before it, so the chain cannot close into a ring.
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
  // A lazy feature may await both kinds: process rights and resources are there already, while
  // tool relinks are loaded on demand.
  const nativeOperations = plugins.lazy([pluginNativeChannels, textStreamProducerChannels], async (host) =>
    (await import('./compose-native-operations.ts')).composeNativeOperations(
      host,
      await processRights.load(),
      await resources.load(),
      (await toolRelinks.load()).relinks,
    ),
  );
  // Loading this brings in the native operations as well, so the first call on its channel may
  // load several features in turn.
  const serviceProcesses = plugins.lazy([pluginServiceProcessChannels], async (host) =>
    (await import('./services/compose-service-processes.ts')).composeServiceProcesses(
      host,
      await processRights.load(),
      await nativeOperations.load(),
      (await packageLeases.load()).leases,
    ),
  );
  // `serviceProcesses` goes in as a handle without `load()`, because it is lazy and this feature
  // loads with the manager.
  plugins.withManager([remoteStagingChannels, sidecarTransferChannels], async (host) =>
    (await import('./services/compose-sidecar-transfers.ts')).composeSidecarTransfers(host, {
      installation: await installation.load(),
      resources: await resources.load(),
      hooks: (await processRights.load()).hooks,
      serviceProcesses,
    }),
  );
  // The decoder is wrapped in a function, so that opening a visual does not load it until there is
  // a task to decode.
  plugins.lazy([pluginVisualChannels], async (host) =>
    (await import('./compose-visuals.ts')).composeVisuals(host, await resources.load(), async (task) =>
      (await decoder.load()).lanes.run(task),
    ),
  );
  // This call is made at once and not in a callback, so every name in the object must be declared
  // above it. The handles are passed unloaded, and the agent features decide when to load them.
  const agentProductivity = joinAgentFeatures(plugins, neighbours, {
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
  });
  const hostServices = plugins.lazy([pluginHostServiceCallChannels], async (host) =>
    (await import('./services/compose-host-services.ts')).composeHostServices(host),
  );
  // The status feature needs the codecs of the host services, so asking for a status loads those
  // first.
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
  // Services and tunnels need each other. Services load with the manager and get `() => tunnels`,
  // which is read later; tunnels are lazy and may await services. Awaiting tunnels here would
  // leave both waiting.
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
  // The type is written out because the initializers of `services` and `tunnels` refer to each
  // other, and inference would run in a circle.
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
  // These are handles, and returning them loads nothing. A product's feature awaits `load()` on
  // the ones it uses.
  return { http, storage, processRights, hostServices };
}
