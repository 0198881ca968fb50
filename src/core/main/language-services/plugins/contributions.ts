/** The servers and adapters that the asking window's plugins declare, as the managers of both take them. */
import {
  pluginDeclaredDebugAdapters,
  pluginDeclaredLanguageServers,
} from '#contracts/plugin-api/packages/contributions/servers.ts';
import type { ConfiguredDebugAdapter } from '#contracts/shared/settings/snapshot.ts';
import type { LanguageServerConfig } from '#core/shared/lsp/capabilities.ts';
import { pluginLanguageServerConfigs, pluginServerId } from '#core/shared/lsp/plugin-servers.ts';
import type { LaunchableAdapter } from './debug-adapter.ts';
import type { LanguageServerLaunch } from '../contract.ts';
import {
  type PluginLaunchPorts,
  resolvePluginDebugAdapterLaunch,
  resolvePluginLanguageServerLaunch,
} from './launch.ts';

/** Stands for the command of a plugin's adapter, and names the plugin. */
const ADAPTER_COMMAND_PREFIX = 'vorn-plugin:';

/**
 * The id follows the prefix unescaped, as `vorn-plugin:p` for the plugin `p`.
 * `launchOfPluginAdapter` gets it back by cutting the prefix off, so the two must change together.
 */
export function pluginAdapterCommand(pluginId: string): string {
  return ADAPTER_COMMAND_PREFIX + pluginId;
}

export function pluginServers(ports: PluginLaunchPorts): LanguageServerConfig[] {
  return ports.enabledManifests().flatMap(({ pluginId, manifest }) => pluginLanguageServerConfigs(pluginId, manifest));
}

/**
 * Asks for the enabled plugins anew, so a configuration that outlived its plugin's permission ends
 * in the error below and starts nothing.
 */
export async function launchOfPluginServer(
  config: LanguageServerConfig,
  rootPath: string,
  ports: PluginLaunchPorts,
): Promise<LanguageServerLaunch> {
  for (const { pluginId, manifest } of ports.enabledManifests()) {
    // A configuration carries the joined id, such as `p/s` for the server `s` of `p`. Joining each
    // declared id the same way avoids having to split it.
    const server = pluginDeclaredLanguageServers(manifest).find(({ id }) => pluginServerId(pluginId, id) === config.id);
    if (server)
      return await resolvePluginLanguageServerLaunch({ ...server, pluginId, serverId: server.id }, rootPath, ports);
  }
  throw new Error(`No plugin starts the language server ${config.id}`);
}

/** A launch configuration names one by its declared id, as its `type`. */
export function pluginAdapters(ports: PluginLaunchPorts): ConfiguredDebugAdapter[] {
  return ports.enabledManifests().flatMap(({ pluginId, manifest }) =>
    pluginDeclaredDebugAdapters(manifest).map(({ id, transport }) => ({
      id,
      label: id,
      command: pluginAdapterCommand(pluginId),
      args: [],
      transport,
      extensions: [],
      enabled: true,
    })),
  );
}

/** Null for an adapter that is no plugin's. */
export async function launchOfPluginAdapter(
  adapter: ConfiguredDebugAdapter,
  ports: PluginLaunchPorts,
): Promise<LaunchableAdapter | null> {
  if (!adapter.command.startsWith(ADAPTER_COMMAND_PREFIX)) return null;
  const pluginId = adapter.command.slice(ADAPTER_COMMAND_PREFIX.length);
  const manifest = ports.enabledManifests().find((plugin) => plugin.pluginId === pluginId)?.manifest;
  const declared = pluginDeclaredDebugAdapters(manifest).find(({ id }) => id === adapter.id);
  // The prefix has already shown that a plugin owns this adapter. Null would tell the caller the
  // opposite, so a missing declaration throws.
  if (!declared) throw new Error(`No plugin starts the debug adapter ${adapter.id}`);
  const declaration = { pluginId, adapterId: declared.id, start: declared.start };
  // The resolved launch adds `spawn` to the configured adapter. It starts the process in the place
  // of `command`, which is a marker here and no executable.
  return { ...adapter, ...(await resolvePluginDebugAdapterLaunch(declaration, ports)) };
}
