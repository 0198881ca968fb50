import { isPluginId } from '#contracts/plugin-api/contracts/identity.ts';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { PluginPackageFold } from '#contracts/shared/product/policy.ts';
import type { PluginState, PluginStateMap, SettingKey, SettingsPatch } from '#contracts/shared/settings/snapshot.ts';
import { sanitizeKeybindingOverrides } from '#core/shared/settings/keybindings.ts';
import { MAX_LIST_ITEMS, MAX_PLUGIN_STATE_ENTRIES } from '#core/shared/settings/limits.ts';
import { MAX_PLUGIN_CONFIG_KEYS } from '#contracts/shared/settings/plugin-values.ts';
import { isPluginConfigEntry, isPluginStateEntry, pluginState } from '#core/shared/settings/plugin-states.ts';
import { CONSENT_KEYS, SETTING_SCOPES, type SettingScope, SHARED_KEYS } from '#core/shared/settings/scopes.ts';
import { SETTING_VALIDATORS } from '#core/shared/settings/validators.ts';
import { isPath } from '#core/shared/settings/value-checks.ts';
import { applyPluginPackageFolds, withoutFoldedPanels } from './plugin-folds.ts';

/** The part of a settings file that counts: keys that belong there, with values that can be used. */
export type SettingsLayer = SettingsPatch;

export interface FilteredLayer {
  readonly layer: SettingsLayer;
  /** Keys of the file whose values can't be used. */
  readonly rejected: readonly SettingKey[];
}

const KEYS = Object.keys(SETTING_VALIDATORS) as readonly SettingKey[];

/** Whether a file of the scope may state the key. Only the machine file may state everything. */
export function belongsToScope(key: SettingKey, scope: SettingScope): boolean {
  return scope === 'machine' ? !CONSENT_KEYS.has(key) : SETTING_SCOPES[key] === 'project' || SHARED_KEYS.has(key);
}

/** What counts of a file's content, and what of it can't be used. */
export function filterLayer(
  raw: unknown,
  scope: SettingScope,
  folds: readonly PluginPackageFold[] = [],
): FilteredLayer {
  if (!isPlainRecord(raw)) return { layer: {}, rejected: [] };
  const layer: Partial<Record<SettingKey, unknown>> = {};
  const rejected: SettingKey[] = [];
  for (const key of KEYS) {
    if (!belongsToScope(key, scope) || !Object.hasOwn(raw, key)) continue;
    const { value, complete } = filterValue(key, raw[key], folds);
    if (value !== undefined) layer[key] = value;
    if (!complete) rejected.push(key);
  }
  return { layer: layer as SettingsLayer, rejected };
}

interface FilteredValue {
  readonly value?: unknown;
  /** False when something was left out that its owner will miss. */
  readonly complete: boolean;
}

function filterValue(key: SettingKey, raw: unknown, folds: readonly PluginPackageFold[]): FilteredValue {
  if (key === 'recentDirectories') return { value: sanitizeRecentDirectories(raw), complete: true };
  if (key === 'keybindings') return { value: sanitizeKeybindingOverrides(raw), complete: true };
  if (key === 'plugins') return filterPluginStates(applyPluginPackageFolds(raw, folds));
  if (!SETTING_VALIDATORS[key](raw)) return { complete: false };
  const isPanelOrder = key === 'panelOrder' || key === 'leftPanelOrder';
  return { value: isPanelOrder ? withoutFoldedPanels(raw as readonly string[], folds) : raw, complete: true };
}

export function sanitizeRecentDirectories(raw: unknown): readonly string[] {
  return Array.isArray(raw) ? raw.filter((path): path is string => isPath(path)).slice(0, MAX_LIST_ITEMS) : [];
}

/** One bad option must not cost a plugin its other options, nor the other plugins theirs. */
function filterPluginStates(raw: unknown): FilteredValue {
  if (!isPlainRecord(raw)) return { complete: false };
  const states: [string, PluginState][] = [];
  let complete = true;
  for (const [id, state] of Object.entries(raw)) {
    const usable = states.length < MAX_PLUGIN_STATE_ENTRIES ? usablePluginState(id, state) : null;
    if (usable) states.push([id, usable]);
    complete &&= usable === state;
  }
  return { value: Object.fromEntries(states), complete };
}

function usablePluginState(id: string, state: unknown): PluginState | null {
  if (isPluginStateEntry(id, state)) return state;
  if (!isPluginId(id) || !isPlainRecord(state)) return null;
  const { enabled, config } = state;
  const values = isPlainRecord(config) ? Object.entries(config) : [];
  const usable = values.filter(([key, value]) => isPluginConfigEntry(key, value)).slice(0, MAX_PLUGIN_CONFIG_KEYS);
  return pluginState(typeof enabled === 'boolean' ? enabled : undefined, Object.fromEntries(usable));
}

/**
 * A file's content with new values laid over it. Whatever the filter can't use (a typing error, a key
 * of another build) is no business of the writer and stays as it is.
 */
export function layOver(
  raw: Readonly<Record<string, unknown>>,
  patch: SettingsLayer,
  folds: readonly PluginPackageFold[],
): Record<string, unknown> {
  const next: Record<string, unknown> = { ...raw, ...patch };
  if (patch.plugins) next['plugins'] = layPluginsOver(applyPluginPackageFolds(raw['plugins'], folds), patch.plugins);
  return next;
}

function layPluginsOver(raw: unknown, next: PluginStateMap): Record<string, unknown> {
  const stored = isPlainRecord(raw) ? raw : {};
  const usable = (filterPluginStates(stored).value ?? {}) as PluginStateMap;
  const unused = Object.entries(stored).filter(([id]) => !Object.hasOwn(usable, id));
  const laid = Object.entries(next).map(([id, state]) => {
    const before = Object.hasOwn(stored, id) ? stored[id] : undefined;
    if (!isPlainRecord(before)) return [id, state];
    const unusedValues = Object.entries(isPlainRecord(before['config']) ? before['config'] : {}).filter(
      ([key]) => !Object.hasOwn(usable[id]?.config ?? {}, key),
    );
    return [id, { ...before, ...state, config: { ...Object.fromEntries(unusedValues), ...state.config } }];
  });
  return Object.fromEntries([...unused, ...laid]);
}
