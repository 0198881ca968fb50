import { isPluginConfigKey, isPluginId } from '#contracts/plugin-api/contracts/identity.ts';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { PluginState, PluginStateMap } from '#contracts/shared/settings/snapshot.ts';
import { MAX_PLUGIN_STATE_ENTRIES } from './limits.ts';
import { MAX_PLUGIN_CONFIG_KEYS, isPluginSettingValue } from '#contracts/shared/settings/plugin-values.ts';

/** Whether one entry of the stored map can be used. Members beside the two known ones do no harm. */
export function isPluginStateEntry(id: string, state: unknown): state is PluginState {
  if (!isPluginId(id) || !isPlainRecord(state)) return false;
  const { enabled, config } = state;
  if (enabled !== undefined && typeof enabled !== 'boolean') return false;
  if (!isPlainRecord(config)) return false;
  const values = Object.entries(config);
  return values.length <= MAX_PLUGIN_CONFIG_KEYS && values.every(([key, value]) => isPluginConfigEntry(key, value));
}

export function isPluginConfigEntry(key: string, value: unknown): boolean {
  return isPluginConfigKey(key) && isPluginSettingValue(value);
}

/** The value of "plugins". */
export function isPluginStateMap(value: unknown): value is PluginStateMap {
  if (!isPlainRecord(value)) return false;
  const entries = Object.entries(value);
  return entries.length <= MAX_PLUGIN_STATE_ENTRIES && entries.every(([id, state]) => isPluginStateEntry(id, state));
}

/** What a map says about one plugin, whose id may be the name of something every object has. */
export function pluginStateOf(states: PluginStateMap, id: string): PluginState | undefined {
  return Object.hasOwn(states, id) ? states[id] : undefined;
}

/** What the files say about running a plugin, lowest first: the last that says anything decides. */
export function pluginEnabledFromStates(...states: readonly (PluginState | undefined)[]): boolean | undefined {
  return states.findLast((state) => state?.enabled !== undefined)?.enabled;
}

/** A state that mentions the switch only when there is something to say. */
export function pluginState(enabled: boolean | undefined, config: PluginState['config']): PluginState {
  return enabled === undefined ? { config } : { enabled, config };
}

/** Two files' states of all plugins. The upper one wins for each option that it states. */
export function mergePluginState(lower: PluginStateMap, upper: PluginStateMap): PluginStateMap {
  const ids = new Set([...Object.keys(lower), ...Object.keys(upper)]);
  return Object.fromEntries(
    [...ids].map((id) => {
      const states = [pluginStateOf(lower, id), pluginStateOf(upper, id)];
      const config = { ...states[0]?.config, ...states[1]?.config };
      return [id, pluginState(pluginEnabledFromStates(...states), config)];
    }),
  );
}

/** Which configuration keys of a plugin its manifest keeps with the person and not the project. */
export type PluginMachineKeys = (pluginId: string) => 'all' | readonly string[];

/** The person's own file speaks only for the options that belong to it. */
export function machinePluginStates(plugins: PluginStateMap, machineKeys?: PluginMachineKeys): PluginStateMap {
  if (!machineKeys) return plugins;
  return Object.fromEntries(
    Object.entries(plugins).map(([id, state]) => {
      const keys = Object.keys(state.config).length === 0 ? 'all' : machineKeys(id);
      return [id, keys === 'all' ? state : { ...state, config: pick(state.config, keys) }];
    }),
  );
}

function pick(config: PluginState['config'], keys: readonly string[]): PluginState['config'] {
  return Object.fromEntries(keys.filter((key) => Object.hasOwn(config, key)).map((key) => [key, config[key]]));
}
