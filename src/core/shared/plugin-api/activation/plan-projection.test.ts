/*
 * Checks that a projected plan is adopted only if it fits the catalogue, and that the host's
 * compatibility names its newest catalogue. The refusals all start from one good plan and replace
 * a member or two of it, so each row shows a single broken rule.
 */
import { expect, test } from 'vitest';
import { pluginHostReleaseCompatibility } from '../packages/release-compatibility.ts';
import { adoptPluginActivationPlan, type ProjectedPluginActivationPlan } from './plan-projection.ts';

const manifest = { api: 3 };
const pending = { enabled: true, manifest, runtime: 'code-pending', declarationTag: 'a'.repeat(64) };
/**
 * "forged" claims to be pending but already carries a principal, which `isPluginCodePending` rules
 * out. "off" differs from "user" only in being disabled.
 */
const entries = [
  { id: 'base', enabled: true, manifest, runtime: 'worker', principal: 'p' },
  { id: 'user', ...pending },
  { id: 'forged', ...pending, principal: 'p' },
  { id: 'off', ...pending, enabled: false },
];
const plan: ProjectedPluginActivationPlan = {
  ordered: ['base', 'user'],
  blocked: [['off', 'why']],
  awaiting: [],
  deferred: ['user'],
  dependencies: [['user', ['base']]],
};

test('a plan that fits the catalogue is adopted with its entries', () => {
  expect(adoptPluginActivationPlan(entries, plan)).toEqual({
    ordered: entries.slice(0, 2),
    blocked: new Map([['off', 'why']]),
    awaiting: new Map(),
    deferred: new Set(['user']),
    dependencies: new Map([['user', ['base']]]),
  });
});

// The row that orders "off" also empties `blocked`, so that the disabled entry is what gets
// refused and not an id standing in both lists. In the last row a plugin needs itself, which can't
// come before itself.
test.each<Partial<ProjectedPluginActivationPlan>>([
  { ordered: ['user', 'base'] },
  { ordered: ['base', 'user', 'base'] },
  { ordered: ['base', 'user', 'forged'] },
  { ordered: ['base', 'user', 'off'], blocked: [] },
  { awaiting: [['base', 'x']] },
  { blocked: [['unknown', 'x']] },
  { deferred: ['off'] },
  { dependencies: [['off', []]] },
  { dependencies: [['user', ['user']]] },
])('a plan with %j is refused', (change) => {
  expect(() => adoptPluginActivationPlan(entries, { ...plan, ...change })).toThrow(
    'plugin_activation_projection_invalid',
  );
});

test('the host offers the newest of its catalogues, and must have one', () => {
  // The highest generation stands in the middle, so neither the first nor the last key would pass.
  const serviceCataloguePlans = { old: { generation: 2 }, next: { generation: 5 }, older: { generation: 1 } };
  expect(pluginHostReleaseCompatibility({ serviceCataloguePlans }).catalogues).toEqual({
    hostServices: 5,
    configTargets: 1,
  });
  expect(() => pluginHostReleaseCompatibility({})).toThrow('plugin_host_catalogue_missing');
});
