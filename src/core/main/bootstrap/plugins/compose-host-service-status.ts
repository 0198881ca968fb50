/*
 * Answers a plugin's questions about the state of its host services and lets it request
 * authorization of a credential. For an inspection the plugin is resolved first, the manager looks
 * up the requested services for it, and the inspection then reads their state through ports made
 * for that plugin. Credential and usage ports capture a recipe from the grant and add what is
 * needed to run it.
 */
import { pluginHostServiceStatusChannels } from '#contracts/shared/channels/plugin-host-services.ts';
import { captureCredentialHttp } from '../../plugin-host/services/credentials/recipe.ts';
import { inspectProductHostServices, type HostServiceInspectionPorts } from '../../plugin-host/services/inspection.ts';
import { captureNativeUsage } from '../../plugin-host/services/usage/recipe.ts';
import { createNativeUsageToolBindings } from '../../plugin-host/services/usage/tools.ts';
import type { HostFeature } from '../feature.ts';
import type { PluginHostServices } from './feature.ts';

export function composeHostServiceStatus(host: PluginHostServices): HostFeature {
  const { channels, manager, plugins } = host;
  const { pathWithUserToolDirectories } = host.person.user;
  const bindings = createNativeUsageToolBindings({
    execute: host.processes.executeProcess,
    pathWithUserToolDirectories,
  });
  // Made per request, because the failure report must name the plugin whose service could not be
  // read.
  const portsFor = (pluginId: string): HostServiceInspectionPorts => ({
    credential(grant) {
      // If no recipe is captured, the falsy result is passed on as it is, and no home directory is
      // attached.
      const recipe = captureCredentialHttp(grant, manager, plugins.hostSourceCodec);
      return recipe && { recipe, homeDir: host.homeDirectory };
    },
    reviewed: (grant) => plugins.inspectNativeHostService(grant),
    nativeUsage(grant) {
      const recipe = captureNativeUsage(grant, manager, plugins.hostSourceCodec);
      // The search path is computed at the time of the inspection, so it is not frozen at
      // composition. The tool bindings, in contrast, are shared by all plugins.
      return recipe && { recipe, bindings, path: pathWithUserToolDirectories() };
    },
    product: (grant) => plugins.prepareProductHostService(grant),
    onFailure: (localId, error) =>
      host.reportFailure({
        ownerId: `main:plugins:${pluginId}`,
        operationId: 'plugin.host-service.inspect',
        code: 'host_service_probe_failed',
        message: `The state of host service ${localId} could not be read`,
        error,
      }),
  });

  channels.handle(pluginHostServiceStatusChannels.pluginHostServiceInspect, ({ page }, principal, localIds) => {
    const pluginId = plugins.resolvePluginPrincipal(page, principal);
    return inspectProductHostServices(localIds, manager.inspectHostServices(pluginId, localIds), portsFor(pluginId));
  });
  channels.handle(
    pluginHostServiceStatusChannels.pluginHostServiceAuthorizeCredential,
    ({ page }, principal, localId) => {
      const pluginId = plugins.resolvePluginPrincipal(page, principal);
      // The window of the asking page goes along with the request, looked up now because a page
      // can lose its window.
      return manager.authorizeHostServiceCredential(pluginId, localId, host.registry.windowFor(page));
    },
  );
  return {};
}
