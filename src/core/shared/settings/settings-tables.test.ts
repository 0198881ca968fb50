/*
 * Holds the scope, default and validator tables to each other, so that a key with a scope but no
 * acceptable default fails here. It also resolves the default keybindings for three platforms to
 * find clashes, and runs single values through the validators to pin their edge cases.
 */
import { describe, expect, test } from 'vitest';
import { canonicalAccelerator } from '#contracts/shared/settings/accelerators.ts';
import { CONFIGURABLE_COMMANDS, DEFAULT_KEYBINDINGS } from './commands.ts';
import { DEFAULT_SETTINGS } from './defaults.ts';
import { isSettingKey, SETTING_SCOPES } from './scopes.ts';
import { SETTING_VALIDATORS } from './validators.ts';

describe('the settings tables', () => {
  // Twenty machine keys come from PREFERENCE_SCOPES and twelve are written in SETTING_SCOPES
  // itself. Adding a setting or moving its scope means changing these counts.
  test('know 112 keys, 32 of them of the machine', () => {
    const scopes = Object.values(SETTING_SCOPES);
    expect(scopes).toHaveLength(112);
    expect(scopes.filter((scope) => scope === 'machine')).toHaveLength(32);
  });

  test('have an acceptable default for every key', () => {
    // Collecting the refused keys, instead of asserting on each in a loop, puts every offending
    // name into one failure message. isSettingKey also narrows the string so that it can index the
    // tables.
    const refused = Object.keys(SETTING_SCOPES).filter(
      (key) => !isSettingKey(key) || !SETTING_VALIDATORS[key](DEFAULT_SETTINGS[key]),
    );
    expect(refused).toEqual([]);
    expect(Object.keys(DEFAULT_SETTINGS).toSorted()).toEqual(Object.keys(SETTING_SCOPES).toSorted());
  });
});

describe.each(['linux', 'win32', 'darwin'])('default keys on %s', (platform) => {
  test('are readable and never mean two commands', () => {
    const taken = new Map<string, string>();
    for (const action of CONFIGURABLE_COMMANDS) {
      const keys = canonicalAccelerator(DEFAULT_KEYBINDINGS[action], platform);
      expect(keys, action).not.toBeNull();
      // An empty result may occur for several commands, so it is not recorded as taken. The null
      // test only narrows the type, as the expectation above has already failed on null.
      if (keys === '' || keys === null) continue;
      expect(taken.get(keys), `${action} has the keys of another command`).toBeUndefined();
      taken.set(keys, action);
    }
  });
});

// The 51 profiles have distinct ids, so the rule against repeated ids cannot be what refuses them.
// An empty command passes for a profile, while an empty name does not.
test.each([
  ['languageServers', [{ id: 'a', command: 'a', args: [], extensions: ['ts'], enabled: true }], true],
  ['languageServers', [{ id: 'a', command: 'a', args: [], extensions: [], enabled: true }], false],
  [
    'languageServers',
    [{ id: 'a', command: 'a', args: [], extensions: ['ts'], languageIds: { TS: 'x' }, enabled: true }],
    true,
  ],
  [
    'languageServers',
    [{ id: 'a', command: 'a', args: [], extensions: ['ts'], languageIds: { js: 'x' }, enabled: true }],
    false,
  ],
  [
    'languageServers',
    [{ id: 'a', command: 'a', args: [], extensions: ['ts'], capabilities: ['format', 'format'], enabled: true }],
    false,
  ],
  [
    'languageServers',
    [{ id: 'a', command: 'a', args: [], extensions: ['ts'], env: { '': 'x' }, enabled: true }],
    false,
  ],
  [
    'debugAdapters',
    [{ id: 'a', label: 'A', command: 'a', args: [], transport: 'tcp', extensions: [], enabled: false }],
    true,
  ],
  ['terminalProfiles', [{ id: 'a', name: 'A', command: '', args: [] }], true],
  ['terminalProfiles', [{ id: 'a', name: '', command: '', args: [] }], false],
  ['terminalProfiles', [1, 2].map(() => ({ id: 'twice', name: 'A', command: '', args: [] })), false],
  [
    'terminalProfiles',
    Array.from({ length: 51 }, (_, id) => ({ id: `p${id}`, name: 'A', command: '', args: [] })),
    false,
  ],
  ['rulers', [80, 120], true],
  ['rulers', [120, 80], false],
  ['lspIdleShutdownMinutes', 0, true],
  ['ai.semanticIndex', { endpoint: 'http://localhost:8080/v1/', model: 'm', dimensions: 3, maxIndexBytes: 1024 }, true],
  ['ai.semanticIndex', { endpoint: 'http://example.com/v1', model: 'm', dimensions: 3, maxIndexBytes: 1024 }, false],
  [
    'ai.semanticIndex',
    { endpoint: 'https://user@example.com/v1', model: 'm', dimensions: 3, maxIndexBytes: 1024 },
    false,
  ],
] as const)('%s: %j is acceptable: %s', (key, value, acceptable) => {
  expect(SETTING_VALIDATORS[key](value)).toBe(acceptable);
});
