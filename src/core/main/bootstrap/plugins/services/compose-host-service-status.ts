/*
 * Answers two requests of windows about host services: inspecting the state of several, and
 * authorizing the credential of one. Both resolve the page and principal to a plugin id before
 * they ask the manager. An inspection also gets ports that are built for that plugin.
 */
import { pluginHostServiceStatusChannels } from '#contracts/shared/channels/plugins/host-services.ts';
import type { PluginHostCodecPorts } from '../../../ipc/plugins/services/host-service-codec-ports.ts';
import {
  inspectProductHostServices,
  type HostServiceInspectionPorts,
} from '../../../plugin-host/services/inspection.ts';
import type { HostFeature } from '../../feature.ts';
import type { PluginHostServices } from '../feature.ts';

export function composeHostServiceStatus(host: PluginHostServices, codecs: PluginHostCodecPorts): HostFeature {
  const { channels, manager, plugins } = host;
  // Built for each request, because a failed probe is reported under the plugin's own name: plugin
  // `a` reports as `main:plugins:a`.
  const portsFor = (pluginId: string): HostServiceInspectionPorts => ({
    ...codecs.inspection(),
    reviewed: (grant) => plugins.inspectNativeHostService(grant),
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
      // The window of the asking page goes along, so that a question to the person can belong to
      // it.
      return manager.authorizeHostServiceCredential(pluginId, localId, host.registry.windowFor(page));
    },
  );
  return {};
}
