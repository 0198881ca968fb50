/*
 * Checks that a failure while asking a feature for its running programs reaches the background
 * error handler and also cancels the close. The host is a stub that collects close listeners, so
 * the test can fire a request by hand.
 */
import { expect, test, vi } from 'vitest';
import { CloseGuards } from '../application/lifecycle/close-guards.ts';
import { composeWindowClose, type WindowClosePorts } from './compose-window-close.ts';

test('a window that stays open because its close failed says why', async () => {
  const requests: (() => void)[] = [];
  const closeCancelled = vi.fn();
  const hostApi = {
    onCloseRequest: (request: () => void) => requests.push(request),
    closeHandling() {},
    closeListening() {},
    onHostQuestion() {},
    closeCancelled,
  };
  const told = vi.fn();
  composeWindowClose({
    hostApi,
    lifecycle: { own() {} },
    closeGuards: new CloseGuards(),
    features: { all: [{ runningPrograms: () => Promise.reject(new Error('no answer')) }] },
    // Stands in for the window's error reporting: a rejected close ends up in `told`.
    runBackground: (_label: string, operation: () => Promise<unknown>) => void operation().catch(told),
  } as unknown as WindowClosePorts);
  requests.forEach((request) => request());
  await vi.waitFor(() => expect(told).toHaveBeenCalledExactlyOnceWith(new Error('no answer')));
  expect(closeCancelled).toHaveBeenCalledOnce();
});
