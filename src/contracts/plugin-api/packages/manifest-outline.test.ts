/*
 * Runs `validatePluginManifest` on variations of one small valid manifest. The cases cover
 * refusals by outline and basic fields, tolerance of unknown top-level fields, and hostile values
 * in place of members.
 */
import { expect, test } from 'vitest';
import { PLUGIN_MANIFEST_MAX_BYTES } from '../contracts/identity.ts';
import { hostileValues, withHostileMembers } from '../workers/testing/hostile-values.ts';
import { validatePluginManifest } from './manifest-validation.ts';

/**
 * Must stay valid by itself: each refusal is put down to the one member that a case changes.
 */
const manifest = {
  id: 'sample',
  name: 'Sample',
  main: 'main.js',
  activationEvents: ['onStartup'],
  version: '1.0.0',
  api: 3,
  author: 'Ann',
};

// "ж" takes two bytes in UTF-8, so half the limit in characters already fills it and the other
// fields push it over. The 70 nested arrays pass the depth limit of 64.
test.each([
  [{ contributes: { constructor: [] } }, 'manifestUnknownField', { field: 'contributes.constructor' }],
  [{ contributes: [] }, 'manifestContributes', {}],
  [{ id: 'Sample' }, 'manifestId', {}],
  [{ version: ' ' }, 'manifestText', { field: 'version' }],
  [{ api: '3' }, 'manifestApi', {}],
  [{ author: 'ж'.repeat(PLUGIN_MANIFEST_MAX_BYTES / 2) }, 'manifestTooLarge', {}],
  [{ author: JSON.parse(`${'['.repeat(70)}${']'.repeat(70)}`) }, 'manifestTooDeep', {}],
])('a manifest is refused before its blocks are read (%#)', (change, key, vars) => {
  expect(validatePluginManifest({ ...manifest, ...change })).toMatchObject({ key, vars });
});

test("other tools' fields beside the plugin's own are let be", () => {
  const others = { $schema: 'https://example.com/plugin.json', license: 'MIT', repository: { type: 'git' } };
  expect(validatePluginManifest({ ...manifest, ...others })).toBeNull();
});

// Refusing a hostile value is fine here; only an exception fails the test.
test('nothing in a manifest makes its validation throw or hang', () => {
  for (const changed of withHostileMembers(manifest, hostileValues())) {
    expect(() => validatePluginManifest(changed)).not.toThrow();
  }
});
