/*
 * Gives a dispatch a fixed amount of working time and calls back when it is used up. A single
 * timer serves both states: it counts the work, or, while dialogs are open, the longest allowed
 * wait. The first wait freezes the remaining work time and the last release starts it again; after
 * expiry or disposal neither has any effect.
 */
import { PLUGIN_DIALOG_WAIT_TIMEOUT_MS } from '#contracts/plugin-api/contracts/action-slots.ts';
import { systemClock, type CancelTimer, type Clock } from '#core/shared/lifecycle/clock.ts';

/** The work timer of one dispatch. The time that a person takes over a dialog is not charged to it. */
export class InvocationWorkDeadline {
  readonly #expire: () => void;
  readonly #clock: Pick<Clock, 'now' | 'after'>;
  #deadlineAt: number;
  #remaining: number;
  #waiting = 0;
  #waitUntil = 0;
  #stopped = false;
  #cancelTimer: CancelTimer | undefined;

  constructor(workMs: number, expire: () => void, clock: Pick<Clock, 'now' | 'after'> = systemClock) {
    this.#expire = expire;
    this.#clock = clock;
    this.#remaining = Math.max(0, workMs);
    this.#deadlineAt = clock.now() + this.#remaining;
    this.#arm(this.#remaining);
  }

  remainingMs(): number {
    if (this.#stopped) return 0;
    return this.#waiting > 0 ? this.#remaining : Math.max(0, this.#deadlineAt - this.#clock.now());
  }

  /** Only for a dialog that the host has admitted. Answers how to end the wait. */
  waitForDialog(): () => void {
    if (this.#stopped) return () => undefined;
    if (this.#waiting === 0) {
      // This must run before the count goes up, since `remainingMs` answers the frozen value while
      // a wait is open. With 2000 of 5000 ms spent, 3000 are kept.
      this.#remaining = this.remainingMs();
      this.#waitUntil = this.#clock.now() + PLUGIN_DIALOG_WAIT_TIMEOUT_MS;
      this.#arm(PLUGIN_DIALOG_WAIT_TIMEOUT_MS);
    }
    this.#waiting += 1;
    let released = false;
    return () => {
      // A second call of the same release would otherwise end somebody else's wait.
      if (released) return;
      released = true;
      this.#waiting -= 1;
      if (this.#waiting > 0 || this.#stopped) return;
      const now = this.#clock.now();
      this.#deadlineAt = now + this.#remaining;
      // A wait that reached its limit before its timer could fire gets no work time back and
      // expires at once.
      this.#arm(now >= this.#waitUntil ? 0 : this.#remaining);
    };
  }

  dispose(): void {
    this.#stopped = true;
    this.#cancelTimer?.();
  }

  #arm(delayMs: number): void {
    this.#cancelTimer?.();
    this.#cancelTimer = this.#clock.after(delayMs, () => {
      this.#stopped = true;
      this.#expire();
    });
  }
}
