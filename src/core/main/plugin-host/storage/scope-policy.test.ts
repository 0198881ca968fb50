/*
 * Checks that the manifest fixes the layer of a setting, and that a request may confirm this layer
 * but not change it. Free secrets are looser in one direction: a machine package may also choose
 * the project.
 */
import { expect, test } from 'vitest';
import { createPluginScopePolicy } from './scope-policy.ts';

/**
 * No entry for "unknown", so the policy is handed undefined as its manifest and settles on the
 * project.
 */
const manifests: Readonly<Record<string, unknown>> = {
  machine: { dataScope: 'machine' },
  project: { contributes: { settings: [{ key: 'shared', scope: 'machine' }, { key: 'own' }] } },
};
const policy = createPluginScopePolicy((pluginId) => manifests[pluginId]);

test.each([
  ['machine', 'any', 'machine'],
  ['project', 'shared', 'machine'],
  ['project', 'own', 'project'],
  ['unknown', 'shared', 'project'],
])('the manifest of %s alone decides where "%s" is kept', (pluginId, key, layer) => {
  // Asking for nothing and asking for the right layer must give the same answer.
  expect([undefined, layer].map((asked) => policy.settingWriteScope(pluginId, key, asked))).toEqual([layer, layer]);
  const other = layer === 'machine' ? 'project' : 'machine';
  expect(() => policy.settingWriteScope(pluginId, key, other)).toThrow(`keeps this key in the ${layer} layer`);
});

test('only a package of the machine may keep a free secret there', () => {
  expect([policy.freeSecretScope('machine'), policy.freeSecretScope('machine', 'project')]).toEqual([
    'machine',
    'project',
  ]);
  expect(policy.freeSecretScope('project')).toBe('project');
  expect(() => policy.freeSecretScope('unknown', 'machine')).toThrow('keeps its secrets in the project');
});
