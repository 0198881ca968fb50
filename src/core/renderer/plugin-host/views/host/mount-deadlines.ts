/*
 * Keeps a timer and a list of waiting promises for each posted mount. `watch` starts them, and the
 * answer, the timer or the end of the view goes through one private step that removes the entry,
 * so whatever comes second finds nothing. Successful views are remembered, and a later `wait` for
 * them resolves at once.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { systemClock, type CancelTimer, type Clock } from '#core/shared/lifecycle/clock.ts';
import { PLUGIN_VIEW_MOUNT_DEADLINE_MS } from './limits.ts';

export type ViewMountFailure = 'timeout' | 'failed' | 'disposed';

const REFUSALS = {
  timeout: 'plugins.viewTimeout',
  failed: 'plugins.viewFailed',
  disposed: 'plugins.viewClosed',
} as const;

export function refusal(reason: ViewMountFailure): Error {
  return new Error(t(REFUSALS[reason]));
}

export interface ViewMountDeadlinePorts {
  failed(viewId: string, reason: Exclude<ViewMountFailure, 'disposed'>): void;
  readonly deadlineMs?: number | undefined;
  readonly clock?: Clock;
}

interface PendingMount {
  readonly cancelTimer: CancelTimer;
  readonly waiters: PromiseWithResolvers<void>[];
}

/** Decides each mount once: by the worker's answer, by its deadline, or by the end of the view. */
export class ViewMountDeadlines {
  readonly #ports: ViewMountDeadlinePorts;
  readonly #pending = new Map<string, PendingMount>();
  readonly #drawn = new Set<string>();

  constructor(ports: ViewMountDeadlinePorts) {
    this.#ports = ports;
  }

  /** Some mount is posted and not answered. */
  get hasPending(): boolean {
    return this.#pending.size > 0;
  }

  /**
   * Watching a view again restarts its deadline and forgets an earlier drawing. Those who still
   * wait are carried over and get the outcome of the new mount.
   */
  watch(viewId: string): void {
    const { clock = systemClock, deadlineMs = PLUGIN_VIEW_MOUNT_DEADLINE_MS } = this.#ports;
    const earlier = this.#pending.get(viewId);
    earlier?.cancelTimer();
    this.#drawn.delete(viewId);
    const cancelTimer = clock.after(deadlineMs, () => {
      if (this.#settle(viewId, 'timeout')) this.#ports.failed(viewId, 'timeout');
    });
    this.#pending.set(viewId, { cancelTimer, waiters: earlier?.waiters ?? [] });
  }

  /** False when nobody waited for this answer. */
  settled(viewId: string, ok: boolean): boolean {
    if (!this.#settle(viewId, ok ? undefined : 'failed')) return false;
    if (ok) this.#drawn.add(viewId);
    else this.#ports.failed(viewId, 'failed');
    return true;
  }

  /**
   * A view that is neither drawn nor pending is refused as disposed. That includes one that has
   * timed out: its earlier waiters got "timeout", a later one gets "disposed".
   */
  wait(viewId: string): Promise<void> {
    if (this.#drawn.has(viewId)) return Promise.resolve();
    const waiter = Promise.withResolvers<void>();
    const pending = this.#pending.get(viewId);
    if (pending) pending.waiters.push(waiter);
    else waiter.reject(refusal('disposed'));
    return waiter.promise;
  }

  forget(viewId: string): void {
    this.#settle(viewId, 'disposed');
    this.#drawn.delete(viewId);
  }

  dispose(): void {
    for (const viewId of this.#pending.keys()) this.#settle(viewId, 'disposed');
    this.#drawn.clear();
  }

  /**
   * No reason means success. The entry goes before the waiters are answered, and the result tells
   * the caller whether this call was the one that decided.
   */
  #settle(viewId: string, reason: ViewMountFailure | undefined): boolean {
    const pending = this.#pending.get(viewId);
    if (!pending) return false;
    this.#pending.delete(viewId);
    pending.cancelTimer();
    for (const waiter of pending.waiters) {
      if (reason) waiter.reject(refusal(reason));
      else waiter.resolve();
    }
    return true;
  }
}
