/*
 * Records once that a program has ended and lets callers wait for that, either without limit or up
 * to a timeout.
 */
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import { EXIT_UNCONFIRMED } from './contract.ts';

/** The end of a back end's program, and the waits for it. */
export class Retirement {
  readonly #clock: Clock;
  readonly #gone = Promise.withResolvers<void>();
  #done = false;

  constructor(clock: Clock = systemClock) {
    this.#clock = clock;
  }

  get done(): boolean {
    return this.#done;
  }

  readonly whenRetired = (): Promise<void> => this.#gone.promise;

  readonly waitForExit = async (timeoutMs: number): Promise<void> => {
    if (this.#done) return;
    const late = Promise.withResolvers<void>();
    // A late end only rejects this one wait; `whenRetired` stays open and can still resolve.
    const cancel = this.#clock.after(timeoutMs, () => late.reject(new Error(EXIT_UNCONFIRMED)), { background: true });
    try {
      await Promise.race([this.#gone.promise, late.promise]);
    } finally {
      // Runs whichever side wins, so that no timer outlives the wait.
      cancel();
    }
  };

  finish(): void {
    this.#done = true;
    this.#gone.resolve();
  }
}
