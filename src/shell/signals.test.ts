/*
 * Captures the listeners that `quitOnSignals` puts on the process and calls them by hand under
 * fake timers, so no real signal is sent and time moves on demand.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { quitOnSignals } from './signals.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('a signal that comes several times over is one request to quit, a later one ends at once', () => {
  vi.useFakeTimers();
  const listeners = new Map<string | symbol, () => void>();
  vi.spyOn(process, 'on').mockImplementation((signal, listener) => {
    listeners.set(signal, listener);
    return process;
  });
  const said: string[] = [];
  quitOnSignals({ quit: () => said.push('quit'), exit: (status) => said.push(`exit ${status}`) });
  listeners.get('SIGHUP')?.();
  vi.advanceTimersByTime(100);
  // At 100 ms this still belongs to the first request; the SIGINT below comes at 2100 ms, beyond
  // the limit of 1000.
  listeners.get('SIGTERM')?.();
  expect(said).toEqual(['quit']);
  vi.advanceTimersByTime(2000);
  listeners.get('SIGINT')?.();
  expect(said).toEqual(['quit', 'exit 1']);
});
