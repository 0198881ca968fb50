/*
 * Drives createTestDebugLaunch with the controller and host that openTestDebugger gives, and reads
 * the state from the returned handle. The tests cover a run to its end, a refused start, and a
 * stop that comes before the start has answered.
 */
import { expect, test } from 'vitest';
import type { DebugStartAnswer } from '#contracts/shared/debug/records.ts';
import { openTestDebugger, ROOT, settled } from '../../model/developer/debug/testing.ts';
import { createTestDebugLaunch } from './test-debug-launch.ts';

/**
 * The label and the first eight characters of the token 0123456789, by which the launch recognises
 * its own session.
 */
const NAME = 'adds · 01234567';

function launchTest({ controller, host } = openTestDebugger()) {
  return createTestDebugLaunch('0123456789', 'adds', ROOT, {
    start: (configuration, root) => controller.startSessionForRoot(configuration, root),
    stop: (sessionId) => controller.stopSession(sessionId),
    reveal: () => undefined,
    subscribe: (listener) => host.onDebugEvent((events) => events.forEach(listener)),
  });
}

test('a debugged test runs and ends with its session, and is not started again with a used token', async () => {
  const opened = openTestDebugger();
  const handle = launchTest(opened);
  expect(handle.reveal()).toBe(false);
  await settled();
  opened.run(NAME);
  expect([handle.snapshot().state, handle.reveal()]).toEqual(['running', true]);
  // The token is used up by now, so the restart must not reach the host: debugStart still has one
  // call at the end.
  await opened.controller.restartSession();
  opened.emit({ kind: 'ended', sessionId: NAME, exitCode: 1 });
  expect(handle.snapshot()).toEqual({ state: 'exited', exitCode: 1 });
  expect(opened.host.debugStart).toHaveBeenCalledOnce();
});

test('a refused start is a failure', async () => {
  const opened = openTestDebugger();
  opened.host.debugStart.mockResolvedValue({ ok: false, error: 'no adapter' });
  const handle = launchTest(opened);
  await settled();
  expect(handle.snapshot().state).toBe('failed');
});

test('a stop before the session is known still ends it', async () => {
  const opened = openTestDebugger();
  const answer = Promise.withResolvers<DebugStartAnswer>();
  opened.host.debugStart.mockReturnValue(answer.promise);
  const handle = launchTest(opened);
  await settled();
  // No id is known yet, so this stop passes undefined; the late answer must then bring a second
  // stop with the id.
  expect(await handle.stop()).toMatchObject({ state: 'exited', reason: 'stopped' });
  answer.resolve({ ok: true, state: opened.stateOf(NAME) });
  await settled();
  expect(opened.host.debugStop).toHaveBeenCalledWith(NAME);
});
