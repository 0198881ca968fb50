import { expect, test, vi } from 'vitest';
import { ApplicationQuitCoordinator } from './quit-coordinator.ts';

function quitting(
  options: { released?: () => boolean; shutDown?: () => Promise<void>; flush?: () => Promise<void> } = {},
) {
  const log: string[] = [];
  const coordinator = new ApplicationQuitCoordinator(
    {
      flushHistory: async () => {
        log.push('flush');
        await options.flush?.();
      },
      disposeHistory: () => void log.push('dispose history'),
      quitApplication: () => void log.push('quit again'),
      windowResourcesReleased: options.released ?? (() => true),
      shutDown: async () => {
        log.push('shut down');
        await options.shutDown?.();
      },
      reportStalledShutdown: () => void log.push('stalled'),
    },
    20,
  );
  const attempt = (kind: 'onBeforeQuit' | 'onWillQuit') => {
    let passes = true;
    coordinator[kind]({ preventDefault: () => (passes = false) });
    log.push(passes ? 'passes' : 'cancelled');
  };
  return { coordinator, log, attempt };
}

test('a quit flushes the history, closes the windows, settles the shutdown and leaves', async () => {
  let released = false;
  const { log, attempt } = quitting({ released: () => released });
  attempt('onBeforeQuit');
  attempt('onBeforeQuit');
  await vi.waitFor(() => expect(log).toContain('quit again'));
  attempt('onBeforeQuit');
  released = true;
  attempt('onBeforeQuit');
  await vi.waitFor(() => expect(log).toContain('dispose history'));
  attempt('onBeforeQuit');
  attempt('onWillQuit');
  expect(log).toEqual([
    'flush',
    'cancelled',
    'cancelled',
    'quit again',
    'passes',
    'shut down',
    'cancelled',
    'dispose history',
    'quit again',
    'passes',
    'passes',
  ]);
});

test('a quit whose page died is still shut down at the last event', async () => {
  const { log, attempt } = quitting({ released: () => false });
  attempt('onWillQuit');
  await vi.waitFor(() => expect(log).toEqual(['shut down', 'cancelled', 'dispose history', 'quit again']));
});

test('a cancelled quit flushes the history again, and a failing flush does not keep the application open', async () => {
  const { coordinator, log, attempt } = quitting({ flush: () => Promise.reject(new Error('disk full')) });
  attempt('onBeforeQuit');
  await vi.waitFor(() => expect(log).toContain('quit again'));
  coordinator.onQuitCancelled();
  attempt('onBeforeQuit');
  expect(log.filter((entry) => entry === 'flush')).toHaveLength(2);
});

test('a shutdown that hangs is reported and finishes once', async () => {
  let finish = () => {};
  const { log, attempt } = quitting({
    released: () => false,
    shutDown: () => new Promise((resolve) => (finish = resolve)),
  });
  attempt('onWillQuit');
  await vi.waitFor(() => expect(log).toContain('quit again'));
  finish();
  await Promise.resolve();
  expect(log).toEqual(['shut down', 'cancelled', 'stalled', 'dispose history', 'quit again']);
});
