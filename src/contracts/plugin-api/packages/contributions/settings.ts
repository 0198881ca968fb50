/** The settings that a plugin declares, and the layer in which each thing that it stores is kept. */
import type { LocalizedText } from '../../../shared/i18n/localized-text.ts';
import { isPluginConfigKey } from '../../contracts/identity.ts';
import { isLocalizedText } from '../../contracts/localized-text.ts';
import { ownRow } from '../../contracts/own.ts';
import { isBoolean, isNumber, isRecord } from '../../workers/argument-primitives/primitives.ts';
import { oneOf, optional, text, type Members } from '../../workers/argument-primitives/shapes.ts';
import { WIRE_FORBIDDEN_KEYS } from '../../workers/limits.ts';
import { manifestIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import { manifestContribution, manifestProperty, manifestRows } from '../manifest-reading.ts';
import type { PluginDataScope } from '../manifest.ts';
import { faultyField, isRepeat, optionalListIssue } from './rows.ts';

/** Half of the keys that a plugin may store: the rest are for those that it keeps without declaring them. */
export const MAX_PLUGIN_SETTINGS = 128;
const MAX_DEFAULT_LENGTH = 16 * 1024;

export type PluginSettingDeclaration = {
  readonly key: string;
  readonly title: LocalizedText;
  readonly description?: LocalizedText;
  readonly hidden?: boolean;
  readonly scope?: PluginDataScope;
} & (
  | { readonly type: 'boolean'; readonly default: boolean }
  | { readonly type: 'number'; readonly default: number; readonly minimum?: number; readonly maximum?: number }
  | {
      readonly type: 'string';
      readonly default: string;
      readonly options?: readonly { readonly value: string; readonly title: LocalizedText }[];
    }
);

const DEFAULT_BY_TYPE: Members = { boolean: isBoolean, number: isNumber, string: text(0, MAX_DEFAULT_LENGTH) };

/** How a setting is shown has a rule of its own. */
const shown = (): boolean => true;
const SETTING: Members = {
  // Declared settings travel to the worker as the members of one record.
  key: (key) => isPluginConfigKey(key) && !WIRE_FORBIDDEN_KEYS.has(key),
  type: (type) => ownRow(DEFAULT_BY_TYPE, type) !== undefined,
  default: (value) => value !== undefined,
  title: isLocalizedText,
  scope: optional(oneOf('project', 'machine')),
  description: shown,
  hidden: shown,
  options: shown,
  minimum: shown,
  maximum: shown,
};

function settingFault(setting: unknown): string | null {
  if (!isRecord(setting)) return 'key';
  const fits = ownRow(DEFAULT_BY_TYPE, setting['type'])?.(setting['default']);
  return faultyField(setting, SETTING) ?? (fits ? null : 'default');
}

export function pluginSettingContributionIssue(settings: unknown): PluginManifestIssue | null {
  const keys = new Set<unknown>();
  const rule = { invalid: 'settingsArray', tooLong: 'settingsLimit', max: MAX_PLUGIN_SETTINGS } as const;
  return optionalListIssue(settings, rule, (setting) => {
    const key = manifestProperty(setting, 'key') ?? '';
    const field = settingFault(setting);
    if (field !== null) return manifestIssue('settingField', { key, field });
    return isRepeat(keys, key) ? manifestIssue('settingDuplicate', { key }) : null;
  });
}

/** Of a manifest that has passed. */
export function declaredSettings(manifest: unknown): readonly PluginSettingDeclaration[] {
  return manifestRows(manifestContribution(manifest, 'settings')) as unknown as PluginSettingDeclaration[];
}

export function visiblePluginSettings(manifest: unknown): PluginSettingDeclaration[] {
  return declaredSettings(manifest).filter((setting) => setting.hidden !== true);
}

/** The stored value where the declaration admits it, else the default: a settings file may hold anything. */
export function readPluginSettingValue(setting: PluginSettingDeclaration, config: unknown): string | number | boolean {
  const value = manifestProperty(config, setting.key);
  return admits(setting, value) ? value : setting.default;
}

function admits(setting: PluginSettingDeclaration, value: unknown): value is string | number | boolean {
  if (setting.type === 'boolean') return isBoolean(value);
  if (setting.type === 'number') {
    return isNumber(value) && value >= (setting.minimum ?? -Infinity) && value <= (setting.maximum ?? Infinity);
  }
  return typeof value === 'string' && (setting.options?.some((option) => option.value === value) ?? true);
}

export function pluginDataScope(manifest: unknown): PluginDataScope {
  return manifestProperty(manifest, 'dataScope') === 'machine' ? 'machine' : 'project';
}

/** Its data and grants belong to the machine, not to each project. */
export function isMachinePluginPackage(manifest: unknown): boolean {
  return pluginDataScope(manifest) === 'machine';
}

/** A machine package keeps every key in the machine's layer, declared or not. */
export function pluginMachineSettingKeys(manifest: unknown): readonly string[] | 'all' {
  if (isMachinePluginPackage(manifest)) return 'all';
  return declaredSettings(manifest).flatMap(({ key, scope }) => (scope === 'machine' ? [key] : []));
}

export function pluginSettingScope(manifest: unknown, key: string): PluginDataScope {
  const keys = pluginMachineSettingKeys(manifest);
  return keys === 'all' || keys.includes(key) ? 'machine' : 'project';
}

/** The layer of a secret that no slot covers; null when a project package asks for the machine's. */
export function pluginFreeSecretScope(manifest: unknown, requested?: PluginDataScope): PluginDataScope | null {
  if (isMachinePluginPackage(manifest)) return requested ?? 'machine';
  return requested === 'machine' ? null : 'project';
}
