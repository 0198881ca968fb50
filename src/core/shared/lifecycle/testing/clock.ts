import type { Clock } from '../clock.ts';

/** A clock that stands still until a test moves it. */
export interface TestClock extends Clock {
  /** Timers that have not fired and were not cancelled. */
  readonly pendingTimers: number;
  /** Moves time on, firing due timers in order and letting promises settle after each of them. */
  advance(durationMs: number): Promise<void>;
}

interface Timer {
  dueAt: number;
  readonly period: number | undefined;
  readonly run: () => void;
}

export function createTestClock(startAt = Date.UTC(2030, 0, 1)): TestClock {
  const timers = new Set<Timer>();
  let elapsed = 0;

  const start = (delayMs: number, period: number | undefined, run: () => void): (() => void) => {
    const timer: Timer = { dueAt: elapsed + Math.max(0, delayMs), period, run };
    timers.add(timer);
    return () => void timers.delete(timer);
  };

  const nextDue = (limit: number): Timer | undefined => {
    let next: Timer | undefined;
    for (const timer of timers) {
      if (timer.dueAt <= limit && (!next || timer.dueAt < next.dueAt)) next = timer;
    }
    return next;
  };

  return {
    now: () => startAt + elapsed,
    monotonic: () => elapsed,
    after: (delayMs, run) => start(delayMs, undefined, run),
    every: (periodMs, run) => start(periodMs, Math.max(1, periodMs), run),
    get pendingTimers() {
      return timers.size;
    },
    async advance(durationMs) {
      const until = elapsed + durationMs;
      await settlePromises();
      for (let timer = nextDue(until); timer; timer = nextDue(until)) {
        elapsed = Math.max(elapsed, timer.dueAt);
        if (timer.period === undefined) timers.delete(timer);
        else timer.dueAt += timer.period;
        timer.run();
        await settlePromises();
      }
      elapsed = until;
    },
  };
}

/** A macrotask runs only after every promise continuation that is ready, however long the chain. */
function settlePromises(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(undefined);
  });
}
