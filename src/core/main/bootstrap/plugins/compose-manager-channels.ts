/*
 * Registers the channels for administering plugins: runtime preparation, compatibility,
 * permissions, task consent, uninstalling and document slots. They share the manager and one way
 * of finding a window for a page. The two quiesce channels pass a page's acknowledgement or
 * refusal to the quiesce service.
 */
import { pluginManagerChannels } from '#contracts/shared/channels/plugins/plugins.ts';
import {
  type AdministrationPorts,
  registerAgentTaskConsentIpc,
  registerPluginPermissionIpc,
  registerPluginUninstallIpc,
} from '../../ipc/plugins/administration-channels.ts';
import { registerPluginDocumentSlotIpc } from '../../ipc/plugins/document-slot-channels.ts';
import { registerPluginRuntimePreparationIpc } from '../../ipc/plugins/preparation-channels.ts';
import { registerProductCompatibilityIpc } from '../../ipc/plugins/packages/product-compatibility.ts';
import type { HostFeature } from '../feature.ts';
import type { PluginHostServices } from './feature.ts';

export function composeManagerChannels(host: PluginHostServices): HostFeature {
  const { channels, registry, shell, manager: plugins, runtimePorts, quiesce, windowOwnerId } = host;
  const { resolvePluginPrincipal } = host.principals;
  const administration: AdministrationPorts = {
    plugins,
    // A page without a window of its own borrows the first registered one. The answer is null only
    // when no window is registered.
    windowOf: (page) => registry.windowFor(page) ?? registry.list()[0] ?? null,
  };
  registerPluginRuntimePreparationIpc(channels, runtimePorts);
  registerProductCompatibilityIpc(channels, plugins);
  registerPluginPermissionIpc(channels, administration);
  registerAgentTaskConsentIpc(channels, administration, resolvePluginPrincipal, () =>
    registry.list().map(({ page }) => page),
  );
  // On a shared name the administration ports override the runtime ports, because they are spread
  // later.
  registerPluginUninstallIpc(channels, { ...runtimePorts, ...administration, shell });
  channels.handle(pluginManagerChannels.pluginsQuiesceAck, ({ page }, ...ack) => quiesce.acknowledge(page, ...ack));
  channels.handle(pluginManagerChannels.pluginsQuiesceRefuse, ({ page }, opId) => quiesce.refuse(page, opId));
  // Registering the document slots returns the clean-up for a closing window, so this call also
  // supplies the feature's release hook.
  return { releaseWindow: registerPluginDocumentSlotIpc(channels, { plugins, resolvePluginPrincipal, windowOwnerId }) };
}
