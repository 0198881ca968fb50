/*
 * Aborts a stream's controller when its time is up, counting from construction on a monotonic
 * clock; clamp may move the end earlier, and dispose stops the pending timer.
 */
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';

/** How long a stream may run. It can only become shorter. */
export class StreamLifetime {
  readonly #clock: Clock;
  readonly #controller: AbortController;
  readonly startedAt: number;
  #lifetimeMs = Infinity;
  #cancelTimer: CancelTimer = () => {};
  #isOver = false;

  constructor(clock: Clock, controller: AbortController, lifetimeMs: number) {
    this.#clock = clock;
    this.#controller = controller;
    this.startedAt = clock.monotonic();
    this.clamp(lifetimeMs);
  }

  get lifetimeMs(): number {
    return this.#lifetimeMs;
  }

  /** True once it has ended the stream. */
  get isOver(): boolean {
    return this.#isOver;
  }

  clamp(lifetimeMs: number): void {
    if (lifetimeMs >= this.#lifetimeMs) return;
    this.#lifetimeMs = lifetimeMs;
    this.#cancelTimer();
    // The limit counts from the start, not from this call. Started at 1000 and clamped to 5000 at
    // 3000, 3000 ms remain; at 7000 none would, so the stream ends at once.
    const remainingMs = lifetimeMs - (this.#clock.monotonic() - this.startedAt);
    if (remainingMs <= 0) return this.#end();
    this.#cancelTimer = this.#clock.after(remainingMs, () => this.#end(), { background: true });
  }

  dispose(): void {
    this.#cancelTimer();
  }

  #end(): void {
    this.#isOver = true;
    this.#controller.abort('timeout');
  }
}
