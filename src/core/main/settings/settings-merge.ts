import type { SettingKey, SettingOrigin, SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import { machinePluginStates, mergePluginState, type PluginMachineKeys } from '#core/shared/settings/plugin-states.ts';
import { SETTING_SCOPES } from '#core/shared/settings/scopes.ts';
import type { SettingsLayer } from './layer-filter.ts';

/** What the files of one project state, lowest first. */
export interface SettingsLayers {
  readonly machine: SettingsLayer;
  readonly repository: SettingsLayer;
  readonly project: SettingsLayer;
}

export const SETTING_KEYS = Object.keys(SETTING_SCOPES) as readonly SettingKey[];

/** The settings in force. Each key is taken whole from the uppermost file that states it; plugins are merged. */
export function effectiveSettings(
  { machine, repository, project }: SettingsLayers,
  defaults: Partial<SettingsSnapshot>,
  machineKeys: PluginMachineKeys,
): SettingsSnapshot {
  const plugins = [
    machinePluginStates(machine.plugins ?? {}, machineKeys),
    repository.plugins ?? {},
    project.plugins ?? {},
  ];
  return {
    ...DEFAULT_SETTINGS,
    ...defaults,
    ...machine,
    ...repository,
    ...project,
    plugins: plugins.reduce(mergePluginState),
  };
}

/** Which file each value in force comes from. */
export function originsOf({
  machine,
  repository,
  project,
}: SettingsLayers): Readonly<Record<SettingKey, SettingOrigin>> {
  const originOf = (key: SettingKey): SettingOrigin => {
    if (project[key] !== undefined) return 'project';
    if (repository[key] !== undefined) return 'repository';
    return machine[key] === undefined ? 'default' : 'machine';
  };
  return Object.fromEntries(SETTING_KEYS.map((key) => [key, originOf(key)])) as Record<SettingKey, SettingOrigin>;
}
