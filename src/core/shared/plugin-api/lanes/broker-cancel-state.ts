import { PLUGIN_LANE_LIMITS, type PluginLaneCancelOutcome } from '#contracts/plugin-api/workers/lanes/limits.ts';
import { keepNewest, remember } from './recent.ts';
import type { PluginLaneWindow } from './window.ts';

const { reserveSlots, tombstones } = PLUGIN_LANE_LIMITS;

/** The cancels of a worker's broker calls at one lane end. A cancel takes the other lane, and may overtake its call. */
export class BrokerCancelState {
  readonly #window: PluginLaneWindow;
  readonly #pending = new Set<string>();
  readonly #early = new Set<string>();
  readonly #decisions = new Map<string, PluginLaneCancelOutcome>();

  /** `window` is the one toward the worker, where the results travel. */
  constructor(window: PluginLaneWindow) {
    this.#window = window;
  }

  /** A loader has seen the worker's cancel. False for one that is outstanding already. */
  track(requestId: string): boolean {
    if (this.#pending.has(requestId)) return false;
    if (this.#pending.size >= reserveSlots) throw new Error('broker_cancel_capacity');
    this.#pending.add(requestId);
    return true;
  }

  /** A loader has seen the host's answer. False when it answers nothing. */
  acknowledge(requestId: string, outcome: unknown): boolean {
    if (!this.#pending.delete(requestId)) return false;
    if (outcome === 'cancelled') this.#refund(requestId);
    return true;
  }

  /** The host decides, once for each call. */
  cancel(requestId: string): PluginLaneCancelOutcome {
    const decided = this.#decisions.get(requestId);
    if (decided) return decided;
    const outcome = this.#window.hasReserve(requestId) && !this.#window.holds(requestId) ? 'settled' : 'cancelled';
    if (outcome === 'cancelled') this.#refund(requestId);
    keepNewest(this.#decisions.set(requestId, outcome), tombstones);
    return outcome;
  }

  /** The worker has been told that no result comes. */
  isCancelled(requestId: string): boolean {
    return this.#decisions.get(requestId) === 'cancelled';
  }

  admits(requestId: string, bytes: number): boolean {
    return this.#early.has(requestId) || (!this.#window.hasReserve(requestId) && this.#window.fitsReserve(bytes));
  }

  admit(requestId: string, bytes: number): boolean {
    return this.#early.delete(requestId) || this.#window.reserve(requestId, bytes);
  }

  clear(): void {
    this.#pending.clear();
    this.#early.clear();
    this.#decisions.clear();
  }

  #refund(requestId: string): void {
    if (!this.#window.release(requestId) && !this.#window.hasReserve(requestId)) {
      remember(this.#early, requestId, tombstones);
    }
  }
}
