import { PLUGIN_SERVICE_DELEGATION_REFUSALS as REFUSALS } from '#contracts/plugin-api/services/delegation.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { systemClock as clock } from '#core/shared/lifecycle/clock.ts';
import type { ServiceRefChildPort } from '#core/shared/plugin-api/services/holdings/children.ts';
import { registerPluginRuntimeOwners } from '../../ipc/plugins/runtime-owners.ts';
import type { PluginRootServices } from '../../ipc/plugins/service-root.ts';
import type { HostFeature } from '../feature.ts';
import type { PluginContainers } from './compose-containers.ts';
import type { PluginSelections } from './compose-selections.ts';
import type { PluginHostServices } from './feature.ts';

const NO_REFS: ServiceRefChildPort = {
  deriveChild: async () => {
    throw pluginMainServiceRefused(REFUSALS.refNotDelegable, "This ref can't be passed on");
  },
  closeChild: async () => undefined,
};

/** Lets plugins use each other's services, and plans their activation by it. */
export function composeServices(
  host: PluginHostServices,
  { dataPlane }: PluginContainers,
  { journal }: PluginSelections,
): HostFeature & { readonly services: PluginRootServices } {
  const { manager, plugins, contexts, windowOwnerId } = host;
  const { services } = registerPluginRuntimeOwners(host.channels, {
    clock,
    selections: journal,
    plugins: manager,
    windowOwnerId,
    refs: () => NO_REFS,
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
      const capture = contexts.capture(page);
      return services.runtimePlan(entries, () => capture.assertCurrent());
    },
  });
  return { services, shutdown: { lifecycle: () => services.dispose() } };
}
