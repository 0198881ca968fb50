import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';

export interface PluginConfigWrite {
  readonly pluginId: string;
  readonly key: string;
  /** Absent takes the option away. */
  readonly value: unknown;
}

/** The settings as they will be once the host has stored all of these writes. */
export function withPluginConfig(settings: SettingsSnapshot, writes: Iterable<PluginConfigWrite>): SettingsSnapshot {
  let plugins = settings.plugins;
  for (const { pluginId, key, value } of writes) {
    const state = plugins[pluginId];
    const config = { ...state?.config, [key]: value };
    if (value === undefined) delete config[key];
    plugins = { ...plugins, [pluginId]: { ...state, config } };
  }
  return plugins === settings.plugins ? settings : { ...settings, plugins };
}
