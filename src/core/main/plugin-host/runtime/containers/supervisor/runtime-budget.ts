import { pluginLaneBrokerCallCapacity } from '#contracts/plugin-api/workers/lanes/grants.ts';
import type { PluginRuntimeProfile } from '#contracts/plugin-api/workers/runtime-profiles.ts';
import type { PluginRuntimeBudget } from './contract.ts';

/** The budget of a machine's profile. It is never reduced, so its subscribers hear of no change. */
export function createPluginRuntimeBudget(profile: PluginRuntimeProfile): PluginRuntimeBudget {
  const capacity = pluginLaneBrokerCallCapacity(profile.laneBytes);
  const snapshot = Object.freeze({
    state: 'normal',
    reason: 'profile',
    laneBytes: profile.laneBytes,
    backgroundSlots: Math.floor(capacity / 2),
    observerSlots: Math.floor(capacity / 4),
    revision: 1,
  });
  return { profile, snapshot: () => snapshot, subscribe: () => () => {}, dispose() {} };
}
