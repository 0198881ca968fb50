import type { PluginDataScope, PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { SettingOrigin } from '#contracts/shared/settings/snapshot.ts';
import type { PluginCodeState } from '#core/shared/plugin-api/activation/code-preparation.ts';

/** The layer that each stored key of a plugin comes from. */
export type PluginSettingOrigins = Readonly<Record<string, Exclude<SettingOrigin, 'default'>>>;

/** The plugins' values as the window's plugin host has them. */
export interface PluginSettingStore {
  getSetting(id: string, key: string, fallback: unknown): unknown;
  /** Tells the plugin of the change, and the person of a failure. */
  setSetting(id: string, key: string, value: unknown, scope: PluginDataScope, fallback: unknown): void;
}

/** What is read here of a row of the plugin catalogue. */
export interface PluginSettingsEntry extends PluginCodeState {
  readonly id: string;
  readonly enabled: boolean;
  readonly manifest: PluginManifest | null;
}

export interface PluginSettingsSource extends PluginSettingStore {
  list(): Promise<readonly PluginSettingsEntry[]>;
  origins(id: string): Promise<PluginSettingOrigins>;
}

/** For a window without plugins. */
export const NO_PLUGIN_SETTINGS: PluginSettingsSource = {
  list: async () => [],
  origins: async () => ({}),
  getSetting: (_id, _key, fallback) => fallback,
  setSetting() {
    throw new Error('this window runs no plugins');
  },
};
