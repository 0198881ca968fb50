import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';

/** One pending run of some work: each start replaces the one before it. */
export class RestartableTimer {
  readonly #clock: Clock;
  readonly #run: () => unknown;
  #cancel: CancelTimer | undefined;

  constructor(clock: Clock, run: () => unknown) {
    this.#clock = clock;
    this.#run = run;
  }

  start(delayMs: number): void {
    this.cancel();
    this.#cancel = this.#clock.after(delayMs, () => void this.#run());
  }

  cancel(): void {
    this.#cancel?.();
    this.#cancel = undefined;
  }
}
