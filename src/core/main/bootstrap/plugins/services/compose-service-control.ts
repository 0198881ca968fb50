/*
 * Carries control requests for plugin services between the main process and the windows. A request
 * goes to a page as an event, and its answer comes back later as a message of its own, as does the
 * news that a document has closed. The delegation of service refs is registered here too, and its
 * ports also serve the children that other features ask for by page.
 */
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { pluginServiceControlChannels } from '#contracts/shared/channels/plugins/services.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import type { ServiceRefChildPort } from '#core/shared/plugin-api/services/holdings/children.ts';
import {
  createMainServiceRefPort,
  registerServiceRefDelegationIpc,
  type ServiceRefDelegationPorts,
} from '../../../ipc/plugins/services/service-ref-delegation.ts';
import {
  createPluginServiceControlComposition,
  type PluginServiceControlComposition,
} from '../../../plugin-host/services/control/composition.ts';
import type { HostFeature } from '../../feature.ts';
import type { PluginResources } from '../compose-resources.ts';
import type { PluginHostServices } from '../feature.ts';

export interface ServiceControlFeature extends HostFeature {
  readonly controls: PluginServiceControlComposition;
  /** The children of every kind that plugins of a window give each other. */
  readonly childrenOf: (page: Page) => ServiceRefChildPort;
}

/** What a service call between plugins needs of their window, and the refs that it hands over. */
export function composeServiceControl(host: PluginHostServices, resources: PluginResources): ServiceControlFeature {
  const { channels, plugins, principals } = host;
  const controls = createPluginServiceControlComposition({
    clock: systemClock,
    send: (page, request) => sendEvent(page, pluginServiceControlChannels.onPluginServiceControl, request),
  });
  // The page goes along with the response, so that `controls` can tell which window has answered.
  channels.on(pluginServiceControlChannels.pluginServiceControlAnswer, ({ page }, response) =>
    controls.answer(page, response),
  );
  channels.on(pluginServiceControlChannels.pluginServiceDocumentClosed, ({ page }, document) =>
    controls.documentClosed(page, document),
  );
  // One set of ports serves both the IPC registration and `childrenOf`, so refs from a window and
  // refs from the main process meet the same principals, roots and access rules.
  const delegation: ServiceRefDelegationPorts = {
    resolvePluginPrincipal: principals.resolvePluginPrincipal,
    installationForPlugin: (pluginId) => plugins.installationIdOf(pluginId),
    principalDenied: principals.principalDenied,
    windowOwnerId: host.windowOwnerId,
    resources: resources.pluginResources,
    roots: resources.pluginRoots,
    access: host.access,
  };
  registerServiceRefDelegationIpc(channels, delegation);
  // Each call makes a new port that is bound to the given page, so a result must not be used for
  // another window.
  return { controls, childrenOf: (page) => controls.refs(page, createMainServiceRefPort(page, delegation)) };
}
