import { type LeakWatch, ownOrigin } from './leaks.ts';

type Timer = ReturnType<typeof setTimeout>;
type Run = (...values: unknown[]) => void;

export function watchTimers(): LeakWatch {
  const live = new Map<Timer, string>();
  const original = { setTimeout, setInterval, clearTimeout, clearInterval };
  // Called bare: a browser's timers refuse to run as members of another object.
  const { setTimeout: start, setInterval: repeat, clearTimeout: end } = original;
  const clear = (timer: Timer | undefined): void => {
    if (timer !== undefined) live.delete(timer);
    end(timer);
  };
  const watched = {
    setTimeout: (run: Run, delay?: number, ...values: unknown[]): Timer => {
      const timer = start(() => {
        live.delete(timer);
        run(...values);
      }, delay);
      const origin = ownOrigin();
      if (origin) live.set(timer, origin);
      return timer;
    },
    setInterval: (run: Run, period?: number, ...values: unknown[]): Timer => {
      const timer = repeat(run, period, ...values);
      const origin = ownOrigin();
      if (origin) live.set(timer, origin);
      return timer;
    },
    clearTimeout: clear,
    clearInterval: clear,
  };
  Object.assign(globalThis, watched);
  return {
    leaks: () => [...live.values()].map((origin) => ({ what: 'timer', origin })),
    stop() {
      // A test that installed fake timers and kept them has replaced ours: leave those to it.
      if (globalThis.setTimeout === (watched.setTimeout as unknown)) Object.assign(globalThis, original);
    },
  };
}
