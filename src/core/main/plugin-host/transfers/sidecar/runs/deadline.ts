import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { transferFault } from '../errors.ts';

/** How long a declared transfer may take, and how long it may stand still. Only bytes that the host counted move it. */
export class PluginTransferDeadline {
  readonly #clock: Pick<Clock, 'now'>;
  readonly #idleMs: number;
  readonly #totalAt: number;
  #idleAt: number;
  #lastBytes = 0;

  constructor(clock: Pick<Clock, 'now'>, startedAt: number, idleMs: number, totalMs: number) {
    this.#clock = clock;
    this.#idleMs = idleMs;
    this.#totalAt = startedAt + totalMs;
    this.#idleAt = clock.now() + idleMs;
  }

  observe(bytes: number): void {
    if (!isWholeNumber(bytes, this.#lastBytes)) throw transferFault('transfer_progress_invalid');
    if (bytes > this.#lastBytes) this.#idleAt = this.#clock.now() + this.#idleMs;
    this.#lastBytes = bytes;
    this.check();
  }

  expiredCode(): 'transfer_total_timeout' | 'transfer_idle_timeout' | undefined {
    const now = this.#clock.now();
    if (now >= this.#totalAt) return 'transfer_total_timeout';
    return now >= this.#idleAt ? 'transfer_idle_timeout' : undefined;
  }

  check(): void {
    const code = this.expiredCode();
    if (code) throw transferFault(code);
  }

  /** No request to the sidecar outlives the transfer. */
  requestTimeoutMs(maximum: number): number {
    this.check();
    const now = this.#clock.now();
    return Math.max(1, Math.floor(Math.min(maximum, this.#totalAt - now, this.#idleAt - now)));
  }
}
