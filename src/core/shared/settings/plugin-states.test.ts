import { describe, expect, test } from 'vitest';
import { MAX_PLUGIN_CONFIG_VALUE_BYTES, isPluginSettingValue } from '#contracts/shared/settings/plugin-values.ts';
import { isPluginStateMap, machinePluginStates, mergePluginState } from './plugin-states.ts';

const nested = (levels: number): unknown => (levels === 0 ? 1 : [nested(levels - 1)]);
const shared = {};

test.each([
  ['a list twelve deep', nested(12), true],
  ['a thirteenth level', nested(13), false],
  ['one record in two places', [shared, shared], false],
  ['an absent member', { a: undefined }, false],
  ['a date', new Date(0), false],
  ['a NUL', 'a\0', false],
  ['a text that needs its quotes too', 'x'.repeat(MAX_PLUGIN_CONFIG_VALUE_BYTES), false],
  ['a text with room for its quotes', 'x'.repeat(MAX_PLUGIN_CONFIG_VALUE_BYTES - 2), true],
  ['too many elements', Array.from({ length: 10_001 }, () => 1), false],
  ['no value', undefined, true],
])('%s as a plugin setting: %#', (_name, value, acceptable) => {
  expect(isPluginSettingValue(value)).toBe(acceptable);
});

describe('states of plugins', () => {
  test('merge option by option', () => {
    const lower = { a: { enabled: false, config: { x: 1, y: 1 } }, b: { enabled: false, config: {} } };
    const upper = { a: { enabled: true, config: { y: 2 } }, b: { config: { z: 1 } }, constructor: { config: {} } };
    expect(mergePluginState(lower, upper)).toEqual({
      a: { enabled: true, config: { x: 1, y: 2 } },
      b: { enabled: false, config: { z: 1 } },
      constructor: { config: {} },
    });
  });

  test('of the machine keep only what belongs there', () => {
    const states = { a: { enabled: true, config: { x: 1, y: 1 } } };
    expect(machinePluginStates(states, () => ['y', 'z'])).toEqual({ a: { enabled: true, config: { y: 1 } } });
    expect(machinePluginStates(states, () => 'all')).toEqual(states);
  });

  test('need an id, a switch and options', () => {
    expect(isPluginStateMap({ a: { enabled: true, config: {}, note: 'kept' } })).toBe(true);
    expect(isPluginStateMap({ a: { enabled: 'yes', config: {} } })).toBe(false);
    expect(isPluginStateMap({ '../a': { enabled: true, config: {} } })).toBe(false);
  });
});
