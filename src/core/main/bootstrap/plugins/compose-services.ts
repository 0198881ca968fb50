/*
 * Registers the runtime that connects plugins' services, and gives the manager a port that plans
 * activation with it. Principals are resolved against the calling page, and containers take part
 * through the data plane. The services have to exist before the port is set, because the port
 * calls them.
 */
import { systemClock as clock } from '#core/shared/lifecycle/clock.ts';
import { registerPluginRuntimeOwners } from '../../ipc/plugins/runtime-owners.ts';
import type { PluginRootServices } from '../../ipc/plugins/service-root.ts';
import type { HostFeature } from '../feature.ts';
import type { PluginContainers } from './compose-containers.ts';
import type { PluginSelections } from './compose-selections.ts';
import type { ServiceControlFeature } from './compose-service-control.ts';
import type { PluginHostServices } from './feature.ts';

/** Lets plugins use each other's services, and plans their activation by it. */
export function composeServices(
  host: PluginHostServices,
  { dataPlane }: PluginContainers,
  { journal }: PluginSelections,
  { controls, childrenOf }: ServiceControlFeature,
): HostFeature & { readonly services: PluginRootServices } {
  const { manager, plugins, contexts, windowOwnerId } = host;
  const { services } = registerPluginRuntimeOwners(host.channels, {
    clock,
    selections: journal,
    plugins: manager,
    windowOwnerId,
    controls,
    refs: childrenOf,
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
  manager.usePorts({
    runtimePlan: (page, entries) => {
      // The context is captured before planning starts, and the plan gets a check that it can
      // call. If the page has moved on to another context by then, `assertCurrent` stops work that
      // was meant for the earlier one.
      const capture = contexts.capture(page);
      return services.runtimePlan(entries, () => capture.assertCurrent());
    },
  });
  return { services, shutdown: { lifecycle: () => services.dispose() } };
}
