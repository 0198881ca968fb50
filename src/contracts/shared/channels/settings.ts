import type {
  KeymapImport,
  KeymapSource,
  SettingKey,
  SettingOrigin,
  SettingsPatch,
  SettingsSnapshot,
  SettingsState,
} from '../settings/snapshot.ts';
import { event, request } from './channel.ts';
import { type Check, isPlainRecord, list, oneOf, optional, parsedLater, text } from './checks.ts';
import { type PluginPrincipal, pluginPrincipal } from './principal.ts';

export type StorageScope = 'machine' | 'project';

/** Every value is judged by the settings store, which refuses a patch as a whole. */
const settingsRecord = <T>(): Check<T> => {
  return (value, field) => (isPlainRecord(value) ? null : `${field} must be a record of settings`);
};
const name = text({ min: 1, max: 512 });
const path = text({ min: 1, max: 32_768 });
/** Far above what the store takes, which says so in the person's language. */
const secretValue = text({ max: 1_048_576 });
const scope = oneOf('machine', 'project');
/** Absent where the workbench itself asks. */
const principal = optional(pluginPrincipal);

/** Settings and recent folders. Whatever changes settings answers the state after the change. */
export const settingsChannels = {
  getSettings: request<() => SettingsState>('settings:get', []),
  /** Stores of a whole snapshot what differs from the settings in force. */
  setSettings: request<(settings: SettingsSnapshot) => SettingsState>('settings:set', [settingsRecord()]),
  patchSettings: request<(patch: SettingsPatch) => SettingsState>('settings:patch', [settingsRecord()]),
  /** Makes the project's value of a setting the person's own for all projects. */
  promoteSetting: request<(key: string) => SettingsState>('settings:promote', [name]),
  /** The person lets code of the project run by itself, in each folder that the window shows. */
  allowProjectCode: request<() => void>('settings:allow-project-code', []),
  settingOrigins: request<() => Readonly<Record<SettingKey, SettingOrigin>>>('settings:origins', []),
  getSettingsPath: request<() => string>('settings:path', []),
  getProjectSettingsPath: request<() => string>('settings:project-path', []),
  /** The path of the project's settings file, which is made when there is none. */
  ensureProjectSettingsFile: request<() => string>('settings:project-file', []),
  /** An absent value takes the option away. */
  setPluginConfig: request<
    (id: string, key: string, value: unknown, scope: StorageScope, principal?: PluginPrincipal) => SettingsState
  >('settings:set-plugin-config', [name, name, parsedLater(), scope, principal]),
  pluginConfigOrigins: request<(id: string) => Readonly<Record<string, Exclude<SettingOrigin, 'default'>>>>(
    'settings:plugin-config-origins',
    [name],
  ),
  /**
   * Takes over the keys of these commands, which are those of the window. Null when no keymap was found or chosen. The
   * new keys are stored before the answer.
   */
  importKeybindings: request<
    (source: KeymapSource, mode: 'auto' | 'manual', commands: readonly string[]) => KeymapImport | null
  >('settings:import-keybindings', [
    oneOf('vscode', 'jetbrains'),
    oneOf('auto', 'manual'),
    list(text({ min: 1, max: 64 }), 512),
  ]),
  getRecentDirectories: request<() => readonly string[]>('recent-dirs:get', []),
  removeRecentDirectory: request<(path: string) => readonly string[]>('recent-dirs:remove', [path]),
  /** The settings changed elsewhere: in another window, in a file, by the host. */
  onSettingsChanged: event<SettingsState>('settings:changed'),
};

/** The secrets store. With a principal the keys are those of that plugin alone. */
export const secretsChannels = {
  secretsEncrypted: request<() => boolean>('secrets:encryption-available', []),
  secretGet: request<(key: string, principal?: PluginPrincipal, scope?: StorageScope) => string | null>('secrets:get', [
    name,
    principal,
    optional(scope),
  ]),
  secretSet: request<(key: string, value: string, principal?: PluginPrincipal, scope?: StorageScope) => void>(
    'secrets:set',
    [name, secretValue, principal, optional(scope)],
  ),
  /** The stored value if there is one, else the given one after storing it. */
  secretGetOrSet: request<(key: string, value: string, principal?: PluginPrincipal, scope?: StorageScope) => string>(
    'secrets:get-or-set',
    [name, secretValue, principal, optional(scope)],
  ),
  secretDelete: request<(key: string, principal?: PluginPrincipal, scope?: StorageScope) => void>('secrets:delete', [
    name,
    principal,
    optional(scope),
  ]),
};
