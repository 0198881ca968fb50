/*
 * Answers calls for a plugin's package files and its installation identity, and lets a page give
 * up a principal. The plugin is found by resolving the principal against the calling page, and is
 * not named by the caller.
 */
import { pluginWorkerChannels } from '#contracts/shared/channels/plugins/workers.ts';
import type { HostFeature } from '../feature.ts';
import type { PluginHostServices } from './feature.ts';

export function composeWorkerChannels(host: PluginHostServices): HostFeature {
  const { channels, manager } = host;
  const { resolvePluginPrincipal, principals } = host.principals;
  const { pluginsReadFile, pluginInstallationIdentity, pluginsReleasePrincipal } = pluginWorkerChannels;
  channels.handle(pluginsReadFile, async ({ page }, principal, relativePath) => {
    const bytes = await manager.readPackageBytes(resolvePluginPrincipal(page, principal), relativePath);
    // Null means that there were no bytes to read; an empty file gives an empty string instead.
    return bytes?.toString('utf8') ?? null;
  });
  channels.handle(pluginInstallationIdentity, ({ page }, principal) =>
    manager.installationIdentity(resolvePluginPrincipal(page, principal)),
  );
  channels.handle(pluginsReleasePrincipal, async ({ page }, principal) => {
    const pluginId = principals.resolve(page, principal);
    // A principal that resolves to no plugin has nothing to revoke, so a late release is not an
    // error.
    if (pluginId !== null) await host.revokePluginResources(page, pluginId, 'released');
  });
  return {};
}
