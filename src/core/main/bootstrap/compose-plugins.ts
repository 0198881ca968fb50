import { existsSync, readdirSync } from 'node:fs';
import path from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { pluginListingChannels } from '#contracts/shared/channels/plugins/plugins.ts';
import { isNotFound } from '../filesystem/file-errors.ts';
import { registerPluginRuntimeCatalogueIpc } from '../ipc/plugins/packages/listing-channels.ts';
import { pluginDirectories } from '../plugin-host/manager/directories.ts';
import { HTTP_TRANSFER_JOURNAL_FILENAME } from '../plugin-host/transfers/http/limits.ts';
import type { HostServices, LazyFeature } from './feature.ts';
import type { HostFeatures } from './host-features.ts';
import type { PluginCore } from './plugins/compose-manager.ts';
import type { PluginFeatures, PluginNeighbours, ProductNeighbours } from './plugins/feature.ts';
import { joinPluginFeatures } from './plugins/features.ts';

/** Also the working folders of an interrupted change count: they want their recovery. */
function holdsPackage(directory: string): boolean {
  try {
    return readdirSync(directory, { withFileTypes: true }).some((entry) => !entry.isFile());
  } catch (error) {
    // The manager says what is wrong with a folder that can't be read.
    return !isNotFound(error);
  }
}

/**
 * The plugin host. Its core, and the features that come with it, load when a window lists the plugins and there is a
 * package, or with the first call on any other of its channels. The answer lets a product join features of its own.
 */
export function composePlugins(
  features: HostFeatures,
  host: HostServices,
  neighbours: PluginNeighbours,
): PluginFeatures & ProductNeighbours {
  const core = features.lazy([], async (host) => {
    // Read at once, the whole of its code would hold the host.
    await import('../plugin-host/packages/admission/manifests/package-manifest.ts');
    await nextTurn();
    await import('../plugin-host/packages/admission/runtime/runtime-cache.ts');
    await nextTurn();
    return (await import('./plugins/compose-manager.ts')).composeManager(host);
  });
  const companions: LazyFeature<unknown>[] = [];
  const whole = async (): Promise<PluginCore> => {
    const { services } = await core.load();
    for (const companion of companions) await companion.load();
    return services;
  };
  const plugins: PluginFeatures = {
    withManager(families, compose) {
      const feature = features.lazy(families, async (host) => compose({ ...host, ...(await core.load()).services }));
      companions.push(feature);
      return feature;
    },
    lazy: (families, compose) => features.lazy(families, async (host) => compose({ ...host, ...(await whole()) })),
  };
  const joined = joinPluginFeatures(plugins, neighbours, host.automation);
  features.join({
    // Also of a plugin that is gone, with which the plugin host may have gone too.
    async onStarted() {
      const downloads = path.join(host.userDataDirectory, HTTP_TRANSFER_JOURNAL_FILENAME);
      if (!existsSync(downloads)) return;
      const { HttpTransferTempJournal } = await import('../plugin-host/transfers/http/downloads/temporary-files.ts');
      await new HttpTransferTempJournal(downloads, host.instances).recover();
    },
  });

  const { builtin, installed } = pluginDirectories(host);
  const hasPlugins = (): boolean =>
    host.pluginStartup.pluginsAvailable &&
    (core.loaded !== undefined ||
      host.pluginStartup.pluginDevelopment !== null ||
      holdsPackage(builtin) ||
      holdsPackage(installed));
  host.channels.handle(pluginListingChannels.pluginsPresent, hasPlugins);
  host.channels.handle(pluginListingChannels.pluginsDisabled, () => !host.pluginStartup.pluginsAvailable);
  registerPluginRuntimeCatalogueIpc(host.channels, async () => (hasPlugins() ? (await whole()).listings : null));
  return { ...plugins, ...joined };
}
