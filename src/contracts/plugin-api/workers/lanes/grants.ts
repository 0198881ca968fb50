/** A grant is the byte window of one direction of a session's data lane. */
import { isWholeNumber } from '../argument-primitives/primitives.ts';
import { shape, type Tested } from '../argument-primitives/shapes.ts';
import { BROKER_TERMINAL_BYTES } from '../broker-results.ts';
import { PLUGIN_LANE_LIMITS } from './limits.ts';

export function isPluginLaneGrant(value: unknown): value is number {
  return isWholeNumber(value, PLUGIN_LANE_LIMITS.minimumGrantBytes, PLUGIN_LANE_LIMITS.dataBytes);
}

export const isPluginLaneGrants = shape({ toHost: isPluginLaneGrant, toWorker: isPluginLaneGrant });
export type PluginLaneGrants = Tested<typeof isPluginLaneGrants>;

export interface PluginLaneWindowLimits {
  /** The window's grant. */
  readonly bytes: number;
  readonly reserveSlots: number;
  readonly reserveBytes: number;
}

/** How many broker calls a grant toward the worker carries at once: their results reserve at most half of it. */
export function pluginLaneBrokerCallCapacity(grantBytes: unknown): number {
  if (!isPluginLaneGrant(grantBytes)) return 0;
  return Math.min(PLUGIN_LANE_LIMITS.reserveSlots, Math.floor(grantBytes / (2 * BROKER_TERMINAL_BYTES)));
}

/** What a sender keeps to under a budget: never more than its grant, never less than twice its full reserve. */
export function pluginLaneTargetBytes(limits: PluginLaneWindowLimits, bytes: number): number {
  if (!isPluginLaneGrant(bytes)) throw new Error('plugin_runtime_budget_invalid');
  return Math.min(limits.bytes, Math.max(bytes, limits.reserveSlots * limits.reserveBytes * 2));
}

/** Hands out grants as large as they may be, while keeping the minimum for every direction that has none yet. */
export class PluginLaneApplicationPool {
  readonly #directions: number;
  readonly #total: number;
  readonly #minimum: number;
  #used = 0;
  #live = 0;

  constructor(
    directions: number,
    total: number = PLUGIN_LANE_LIMITS.applicationBytes,
    minimum: number = PLUGIN_LANE_LIMITS.minimumGrantBytes,
  ) {
    this.#directions = directions;
    this.#total = total;
    this.#minimum = minimum;
  }

  get grantedBytes(): number {
    return this.#used;
  }

  get grants(): number {
    return this.#live;
  }

  acquire(): number | null {
    if (this.#live >= this.#directions) return null;
    const owed = (this.#directions - this.#live - 1) * this.#minimum;
    const grant = Math.min(PLUGIN_LANE_LIMITS.dataBytes, this.#total - this.#used - owed);
    if (grant < this.#minimum) return null;
    this.#used += grant;
    this.#live += 1;
    return grant;
  }

  /** Only for a grant that `acquire` gave, and once. */
  release(grant: number): void {
    if (this.#live === 0) return;
    this.#live -= 1;
    this.#used = Math.max(0, this.#used - grant);
  }
}
