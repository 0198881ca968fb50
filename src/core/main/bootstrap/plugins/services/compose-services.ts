/*
 * Registers the service runtime of plugins on the host's channels, then threads its result into
 * three places: the endpoint hook of the process rights, the runtime plan port of the manager, and
 * the application services that the feature provides. The hook and the port are filled only after
 * registration, because both call into the registered services. Disposal is tied to the lifecycle
 * step of shutdown.
 */
import type { SidecarEndpoint } from '#contracts/plugin-api/sidecars/network-endpoints.ts';
import { systemClock as clock } from '#core/shared/lifecycle/clock.ts';
import { capturePluginServiceCatalogue } from '../../../ipc/plugins/services/service-catalogue.ts';
import { registerPluginRuntimeOwners } from '../../../ipc/plugins/runtime-owners.ts';
import type { PluginRootServices } from '../../../ipc/plugins/services/service-root.ts';
import type { HostFeature, LazyFeature } from '../../feature.ts';
import type { PluginContainers } from '../compose-containers.ts';
import type { PluginProcessRights } from '../compose-process-rights.ts';
import type { PluginSelections } from '../packages/compose-selections.ts';
import type { ServiceControlFeature } from './compose-service-control.ts';
import type { TunnelsFeature } from './compose-tunnels.ts';
import type { PluginHostServices } from '../feature.ts';

/** Lets plugins use each other's services, and plans their activation by it. */
export function composeServices(
  host: PluginHostServices,
  { dataPlane }: PluginContainers,
  { journal }: PluginSelections,
  { controls, childrenOf }: ServiceControlFeature,
  { hooks }: PluginProcessRights,
  tunnels: () => LazyFeature<TunnelsFeature>,
): HostFeature & { readonly services: PluginRootServices } {
  const { manager, plugins, contexts, windowOwnerId } = host;
  const { services } = registerPluginRuntimeOwners(host.channels, {
    clock,
    selections: journal,
    plugins: manager,
    windowOwnerId,
    controls,
    refs: childrenOf,
    // composeTunnels takes the services made here, so the tunnels feature comes in as a function
    // and is loaded at a delegated start, not now. A load that fails rejects that start.
    startTunnel: async (...start) => (await tunnels().load()).tunnels.startDelegated(...start),
    project: (page) => contexts.projectKey(page),
    resolvePlugin: (page, principal) => plugins.resolvePluginPrincipal(page, principal),
    reportFailure: (error) =>
      host.reportFailure({
        ownerId: 'main:plugin-services',
        operationId: 'plugin.services',
        code: 'plugin_service_failed',
        message: 'A service between plugins failed',
        error,
      }),
    containers: ({ createSession }) => dataPlane.join(createSession),
  });
  // composeSidecarTransfers asks whether this hook is set to tell if service endpoints can be
  // filled.
  hooks.resolveEndpoint = async (principal, ownerId, handle) =>
    (await services.host.endpoint(principal, ownerId, handle)) as SidecarEndpoint;
  manager.usePorts({
    runtimePlan: (page, entries) => {
      // Captured once as planning begins. A capture taken inside the callback would be new at each
      // check and could not notice that the page's context had changed in between.
      const capture = contexts.capture(page);
      return services.runtimePlan(entries, () => capture.assertCurrent());
    },
  });
  return {
    services,
    provides: {
      applicationServices: () => ({
        openConsumer: (...given) => services.host.openApplicationConsumer(...given),
        catalogue: (owner) => capturePluginServiceCatalogue(owner, manager),
      }),
    },
    shutdown: { lifecycle: () => services.dispose() },
  };
}
