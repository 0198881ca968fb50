import { pluginWorkerChannels } from '#contracts/shared/channels/plugin-workers.ts';
import type { HostFeature, HostServices } from '../feature.ts';

export interface PluginWorkerChannelHost extends HostServices {
  readonly manager?: {
    readPackageBytes(id: string, relativePath: string): Promise<Buffer | null>;
    installationIdentity(id: string): string;
  };
}

export function composeWorkerChannels(host: PluginWorkerChannelHost): HostFeature {
  const { channels, manager, plugins } = host;
  const { pluginsReadFile, pluginInstallationIdentity, pluginsReleasePrincipal } = pluginWorkerChannels;
  channels.handle(pluginsReadFile, async ({ page }, principal, relativePath) => {
    const pluginId = plugins.resolvePluginPrincipal(page, principal);
    return (await manager?.readPackageBytes(pluginId, relativePath))?.toString('utf8') ?? null;
  });
  channels.handle(pluginInstallationIdentity, ({ page }, principal) => {
    if (!manager) throw new Error('plugin_packages_unavailable');
    return manager.installationIdentity(plugins.resolvePluginPrincipal(page, principal));
  });
  channels.handle(pluginsReleasePrincipal, async ({ page }, principal) => {
    const pluginId = await Promise.try(() => plugins.resolveIssuedPrincipal(page, principal)).catch(() => null);
    if (pluginId !== null) await host.revokePluginResources(page, pluginId, 'released');
  });
  return {};
}
