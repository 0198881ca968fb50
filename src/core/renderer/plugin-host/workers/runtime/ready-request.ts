/*
 * Sends a worker one ready request and turns its answer, a timeout or a failed post into a single
 * promise. `run` has the request tracked before it is posted, so an answer finds its row. While a
 * request is open, `run` hands out the same promise, and it forgets that promise once it has
 * settled.
 */
import { type CancelTimer, type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import type { PluginReadyPromise } from './contract.ts';

export interface PluginWorkerReadyPorts {
  readonly clock?: Clock;
  pluginId(): string;
  active(): boolean;
  nextId(): string;
  track(requestId: string, resolve: () => void, reject: (error: Error) => void, timer: CancelTimer): void;
  take(requestId: string): { reject(error: Error): void } | null;
  /** A late answer is then dropped. It is no strike: a slow ready hook never opens the circuit. */
  abandon(requestId: string): void;
  post(requestId: string): void;
}

export function pluginReadyTimeout(pluginId: string, ms: number): Error {
  return new Error(`onReady of ${pluginId} did not finish within ${ms / 1000}s`);
}

/** A runtime's request for the ready hook of its plugin: one at a time, and never without a deadline. */
export class PluginWorkerReadyRequest {
  readonly #ports: PluginWorkerReadyPorts;
  #flight: PluginReadyPromise | null = null;

  constructor(ports: PluginWorkerReadyPorts) {
    this.#ports = ports;
  }

  run(timeoutMs: number, callerDeadlineAt = Infinity): PluginReadyPromise {
    // A second caller gets the deadline of the first; its own timeout is not looked at.
    if (this.#flight) return this.#flight;
    const ports = this.#ports;
    const { clock = systemClock } = ports;
    const now = clock.now();
    const deadlineAt = Math.min(now + Math.max(0, timeoutMs), callerDeadlineAt);
    const leftMs = Math.max(0, deadlineAt - now);
    const timeout = (): Error => pluginReadyTimeout(ports.pluginId(), leftMs);

    const answered = new Promise<void>((resolve, reject) => {
      if (!ports.active()) throw new Error('Plugin worker is not active');
      // A throw in here becomes a rejection, so `run` still returns a promise with a deadline.
      // `NaN` and infinite times are refused like a spent one.
      if (leftMs === 0 || !Number.isFinite(leftMs)) throw timeout();
      const requestId = ports.nextId();
      const giveUp = (error: Error): void => {
        const row = ports.take(requestId);
        if (!row) return;
        ports.abandon(requestId);
        row.reject(error);
      };
      const answer = (): void => {
        // With a deadline of 5000 an answer at 5000 counts and one at 5001 doesn't, even if the
        // timer hasn't fired yet.
        if (clock.now() <= deadlineAt) return resolve();
        ports.abandon(requestId);
        reject(timeout());
      };
      const timer = clock.after(leftMs, () => giveUp(timeout()));
      ports.track(requestId, answer, reject, timer);
      try {
        ports.post(requestId);
      } catch (error) {
        giveUp(error as Error);
      }
    });
    const forgotten = answered.finally(() => (this.#flight = null));
    // The property goes on the promise that is handed out, since `finally` makes a new one. Its
    // callback runs later than this line, so it can't clear the field too early.
    this.#flight = Object.defineProperty(forgotten, 'deadlineAt', { value: deadlineAt }) as PluginReadyPromise;
    return this.#flight;
  }
}
