/*
 * Joins two sources behind one contract: the list and the origins of settings come from the api,
 * while single values are read and written through the host with their arguments passed on
 * unchanged.
 */
import type { PluginSettingsSource, PluginSettingStore } from '../../ui/settings/plugins/contract.ts';
import type { PluginAdministrationApi } from './contract.ts';

/** What the settings screen reads and writes the plugins' settings through. */
export function pluginSettingsSource(
  host: PluginSettingStore,
  api: Pick<PluginAdministrationApi, 'pluginsList' | 'pluginConfigOrigins'>,
): PluginSettingsSource {
  return {
    list: () => api.pluginsList(),
    origins: (id) => api.pluginConfigOrigins(id),
    getSetting: (...values) => host.getSetting(...values),
    setSetting: (...values) => host.setSetting(...values),
  };
}
