import type { PluginRuntimeBudgetSnapshot } from '#contracts/plugin-api/workers/container-reports.ts';
import { pluginLaneBrokerCallCapacity } from '#contracts/plugin-api/workers/lanes/grants.ts';
import { PLUGIN_RUNTIME_PROFILES, type PluginRuntimeProfile } from '#contracts/plugin-api/workers/runtime-profiles.ts';
import type { PluginRuntimeBudget } from './contract.ts';

export interface PluginHostLoad {
  /** What the machine can still hand out, or null where no system says so. */
  readonly freeBytes: number | null;
  /** How much of the time since the last reading the host's own loop was busy, from 0 to 1. */
  readonly busyShare: number;
}

/** Below it a machine begins to swap. */
const LOW_MEMORY_BYTES = 512 * 2 ** 20;
/** Above it a key press waits in the host behind what plugins do in the background. */
const BUSY_SHARE = 0.9;
/** In a row, so that the budget doesn't swing with its own effect. Ten seconds, as the watchdog samples. */
const CALM_READINGS = 4;

/** The budget of a machine's profile, and a smaller one while the host is short of memory or time. */
export class PluginRuntimeGovernor implements PluginRuntimeBudget {
  readonly profile: PluginRuntimeProfile;
  readonly #listeners = new Set<() => void>();
  #snapshot: PluginRuntimeBudgetSnapshot;
  #calmReadings = 0;

  constructor(profile: PluginRuntimeProfile) {
    this.profile = profile;
    this.#snapshot = budgetOf(profile, null, 1);
  }

  snapshot(): PluginRuntimeBudgetSnapshot {
    return this.#snapshot;
  }

  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  observe({ freeBytes, busyShare }: PluginHostLoad): void {
    const shortage =
      freeBytes !== null && freeBytes < LOW_MEMORY_BYTES ? 'memory' : busyShare > BUSY_SHARE ? 'host-busy' : null;
    this.#calmReadings = shortage === null ? this.#calmReadings + 1 : 0;
    const isReduced = this.#snapshot.state !== 'normal';
    if (isReduced ? this.#calmReadings < CALM_READINGS : shortage === null) return;
    this.#snapshot = budgetOf(this.profile, shortage, this.#snapshot.revision + 1);
    for (const listener of this.#listeners) listener();
  }

  dispose(): void {
    this.#listeners.clear();
  }
}

function budgetOf(profile: PluginRuntimeProfile, shortage: string | null, revision: number) {
  const capacity = pluginLaneBrokerCallCapacity(profile.laneBytes);
  const [backgroundSlots, observerSlots] = [Math.floor(capacity / 2), Math.floor(capacity / 4)];
  if (shortage === null) {
    const { laneBytes } = profile;
    return Object.freeze({ state: 'normal', reason: 'profile', laneBytes, backgroundSlots, observerSlots, revision });
  }
  return Object.freeze({
    state: 'reduced',
    reason: shortage,
    laneBytes: PLUGIN_RUNTIME_PROFILES.compact.laneBytes,
    // More than the observers that may already wait, which would else keep every other background call from leaving.
    backgroundSlots: Math.floor((backgroundSlots * 3) / 4),
    observerSlots: Math.floor(observerSlots / 2),
    revision,
  });
}
