/*
 * Feeds the governor a series of load readings and checks when its budget shrinks, when it
 * returns, and how often a listener hears of it.
 */
import { expect, test } from 'vitest';
import {
  isPluginRuntimeBudgetMessage,
  PLUGIN_RUNTIME_PROFILES,
} from '#contracts/plugin-api/workers/runtime-profiles.ts';
import { PluginRuntimeGovernor } from './runtime-budget.ts';

const calm = { freeBytes: 2 ** 32, busyShare: 0.2 };

test.each([
  ['memory', { ...calm, freeBytes: 2 ** 28 }],
  ['host-busy', { freeBytes: null, busyShare: 0.95 }],
])('a shortage (%s) reduces the budget at once, and a lasting calm restores it', (reason, shortage) => {
  const governor = new PluginRuntimeGovernor(PLUGIN_RUNTIME_PROFILES.large);
  const full = governor.snapshot();
  const changes: string[] = [];
  governor.subscribe(() => changes.push(governor.snapshot().reason));
  // The second shortage in a row tells nobody. Three calm readings aren't enough, and the shortage
  // after them starts the count again, so the three at the end still leave it reduced.
  for (const load of [calm, shortage, shortage, calm, calm, calm, shortage, calm, calm, calm]) governor.observe(load);
  const reduced = governor.snapshot();
  expect([changes, reduced.state]).toEqual([[reason], 'reduced']);
  const { state: _state, reason: _reason, ...figures } = reduced;
  expect(isPluginRuntimeBudgetMessage({ protocol: 3, type: 'runtime-budget', ...figures }, 64)).toBe(true);
  governor.observe(calm);
  // The fourth calm reading restores the figures. The revision went from 1 to 2 to 3, one step for
  // each change.
  expect([changes, governor.snapshot()]).toEqual([[reason, 'profile'], { ...full, revision: 3 }]);
});
