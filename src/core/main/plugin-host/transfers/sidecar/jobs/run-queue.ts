/*
 * Holds transfers in arrival order and begins them as slots free up, counting the running ones by
 * package. Enqueueing and each finished run trigger a pump. An entry leaves the waiting list
 * exactly once, by starting, by cancellation or by its timeout, and its timer is stopped then; a
 * run that has begun is out of this queue's reach.
 */
import { systemClock, type Clock } from '#core/shared/lifecycle/clock.ts';
import { transferFault } from '../errors.ts';
import { MAX_RUNNING, MAX_RUNNING_PER_PACKAGE } from '../limits.ts';

export interface QueuedTransfer<Result> {
  readonly id: string;
  readonly packageId: string;
  /** Waiting counts. */
  readonly totalTimeoutMs?: number | undefined;
  readonly run: () => Promise<Result>;
}

interface Entry {
  readonly id: string;
  readonly packageId: string;
  readonly begin: () => Promise<unknown>;
  readonly reject: (reason: unknown) => void;
  readonly stopTimer: () => void;
}

/** Lets a few transfers run at a time, in the order in which they came; a package's own limit holds up no other. */
export class PluginTransferRunQueue {
  readonly #clock: Clock;
  #waiting: Entry[] = [];
  readonly #running = new Map<string, number>();

  constructor(clock: Clock = systemClock) {
    this.#clock = clock;
  }

  enqueue<Result>({ id, packageId, totalTimeoutMs, run }: QueuedTransfer<Result>): Promise<Result> {
    const { promise, resolve, reject } = Promise.withResolvers<Result>();
    const expire = (): void => void this.#remove(id, 'transfer_total_timeout');
    const stopTimer =
      totalTimeoutMs === undefined ? () => {} : this.#clock.after(totalTimeoutMs, expire, { background: true });
    // Promise.try turns a synchronous throw into a rejection. Both outcomes are handled here, so
    // the promise of begin itself does not reject.
    const begin = (): Promise<void> => Promise.try(run).then(resolve, reject);
    this.#waiting.push({ id, packageId, begin, reject, stopTimer });
    queueMicrotask(() => this.#pump());
    return promise;
  }

  /** Whether it was still waiting. Its promise then rejects. */
  cancel(id: string, reason: 'cancelled' | 'revoked' = 'cancelled'): boolean {
    return this.#remove(id, reason === 'revoked' ? 'revoked' : 'transfer_cancelled');
  }

  #remove(id: string, code: string): boolean {
    const entry = this.#waiting.find((one) => one.id === id);
    if (!entry) return false;
    this.#waiting = this.#waiting.filter((one) => one !== entry);
    entry.stopTimer();
    entry.reject(transferFault(code));
    return true;
  }

  #pump(): void {
    // The loop walks the old array while #waiting is replaced, so removals don't disturb it. With
    // 4 running for one package, its fifth is skipped and another package's entry behind it
    // starts, as long as fewer than 8 run in total.
    for (const entry of this.#waiting) {
      const { packageId, stopTimer, begin } = entry;
      const own = this.#running.get(packageId) ?? 0;
      const all = this.#running.values().reduce((sum, count) => sum + count, 0);
      if (all >= MAX_RUNNING) return;
      if (own >= MAX_RUNNING_PER_PACKAGE) continue;
      this.#waiting = this.#waiting.filter((one) => one !== entry);
      stopTimer();
      this.#running.set(packageId, own + 1);
      void begin().finally(() => {
        const left = (this.#running.get(packageId) ?? 1) - 1;
        if (left > 0) this.#running.set(packageId, left);
        else this.#running.delete(packageId);
        this.#pump();
      });
    }
  }
}
