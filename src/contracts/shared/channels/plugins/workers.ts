import { request } from '../channel.ts';
import { text } from '../checks.ts';
import { pluginPrincipal, type PluginPrincipal } from '../principal.ts';

/** What a window asks around the start and the end of one plugin's worker. */
export const pluginWorkerChannels = {
  /** A text file of the plugin's own package, or null when it has none there. */
  pluginsReadFile: request<(principal: PluginPrincipal, relativePath: string) => string | null>('plugins:read-file', [
    pluginPrincipal,
    text({ min: 1, max: 1024 }),
  ]),
  pluginInstallationIdentity: request<(principal: PluginPrincipal) => string>('plugins:installation-identity', [
    pluginPrincipal,
  ]),
  /** Ends the bearer and all that the plugin holds in this window. One that has ended already is no failure. */
  pluginsReleasePrincipal: request<(principal: PluginPrincipal) => void>(
    'plugins:release-principal',
    [pluginPrincipal],
    { binding: 'window' },
  ),
};
