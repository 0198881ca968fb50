/** Undoes a timer. Calling it again, or after the timer fired, does nothing; a scope can own it. */
export type CancelTimer = () => void;

export interface TimerOptions {
  /** The timer alone doesn't keep the process running. Has no effect in a page. */
  readonly background?: boolean;
  /** A period keeps to the same beat in every process, so that work which talks to others wakes each of them once. */
  readonly aligned?: boolean;
}

/**
 * Where features get their time, so that tests can drive it (`createTestClock`). Durations are
 * measured on `monotonic`, which no change of the system's date moves.
 */
export interface Clock {
  /** Milliseconds since the epoch. */
  now(): number;
  /** Milliseconds since some fixed moment of this process. */
  monotonic(): number;
  after(delayMs: number, run: () => void, options?: TimerOptions): CancelTimer;
  every(periodMs: number, run: () => void, options?: TimerOptions): CancelTimer;
}

export const systemClock: Clock = {
  now: () => Date.now(),
  monotonic: () => performance.now(),
  after(delayMs, run, options) {
    const timer = setTimeout(run, delayMs);
    if (options?.background) detach(timer);
    return () => clearTimeout(timer);
  },
  every(periodMs, run, options) {
    if (options?.aligned) return everyBeat(periodMs, run, options);
    const timer = setInterval(run, periodMs);
    if (options?.background) detach(timer);
    return () => clearInterval(timer);
  },
};

function everyBeat(periodMs: number, run: () => void, options: TimerOptions): CancelTimer {
  let cancel: CancelTimer;
  const wait = (): void => {
    const left = periodMs - (Date.now() % periodMs);
    // A timer that was a little early must not tick twice.
    cancel = systemClock.after(left < periodMs / 4 ? left + periodMs : left, tick, options);
  };
  const tick = (): void => {
    wait();
    run();
  };
  wait();
  return () => cancel();
}

/** Waits on a clock; an aborted signal ends the wait early with its reason. */
export function delay(clock: Clock, delayMs: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) {
      reject(signal.reason as Error);
      return;
    }
    const cancel = clock.after(delayMs, () => {
      signal?.removeEventListener('abort', abort);
      resolve();
    });
    const abort = (): void => {
      cancel();
      reject(signal?.reason as Error);
    };
    signal?.addEventListener('abort', abort, { once: true });
  });
}

function detach(timer: unknown): void {
  (timer as { unref?: () => void }).unref?.();
}
