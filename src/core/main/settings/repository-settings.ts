import path from 'node:path';
import type { PluginStateMap, SettingKey } from '#contracts/shared/settings/snapshot.ts';
import { GRANT_KEYS } from '#core/shared/settings/scopes.ts';
import { type PluginMachineKeys, pluginState } from '#core/shared/settings/plugin-states.ts';
import type { SettingsLayer } from './layer-filter.ts';

/** The settings that a project carries for everyone who works on it. */
export function repositorySettingsPath(folder: string): string {
  return path.join(folder, '.vorn', 'settings.json');
}

/**
 * What a cloned repository has no say in: which programs run, what may be touched or run unasked, where
 * texts and secrets go, and whether unsaved and earlier texts are kept. Opening a folder must never do what
 * its person did not choose.
 */
export const REPOSITORY_WITHHELD_KEYS: ReadonlySet<SettingKey> = new Set<SettingKey>([
  ...GRANT_KEYS,
  'languageServers',
  'debugAdapters',
  'terminalProfiles',
  'developerEnvironments',
  'terminalControlProtocol',
  'terminalHistoryMode',
  'terminalAi',
  'terminalAiSendsOutput',
  'ai.semanticIndex',
  'markdownTransformBindings',
  'restoreSession',
  'localHistory',
  'localHistoryLimit',
]);

/** The part of a repository's settings that is allowed to count. */
export function allowedRepositoryLayer(layer: SettingsLayer, machineKeys: PluginMachineKeys): SettingsLayer {
  const allowed = Object.fromEntries(
    Object.entries(layer).filter(([key]) => !REPOSITORY_WITHHELD_KEYS.has(key as SettingKey)),
  ) as SettingsLayer;
  return allowed.plugins ? { ...allowed, plugins: allowedPluginStates(allowed.plugins, machineKeys) } : allowed;
}

/** A repository may switch a plugin off and set its project options, but not switch one on. */
function allowedPluginStates(plugins: PluginStateMap, machineKeys: PluginMachineKeys): PluginStateMap {
  return Object.fromEntries(
    Object.entries(plugins).map(([id, { enabled, config }]) => {
      const withheld = machineKeys(id);
      const options = Object.entries(config).filter(([key]) => withheld !== 'all' && !withheld.includes(key));
      return [id, pluginState(enabled === false ? false : undefined, Object.fromEntries(options))];
    }),
  );
}
