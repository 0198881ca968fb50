/*
 * Runs createPty as on Windows with a fake back end and a test clock, and checks when a failed
 * start is tried a second time. The helper records each program handed to startIsolated, so the
 * tests can compare the outcome, the useConptyDll of each attempt and its deadline.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { NeverStartedError, type PtyBackend } from './contract.ts';
import { createPty } from './create-pty.ts';
import type { IsolatedPtyProgram } from './isolated-native-pty.ts';

/** Starts a command as on Windows; the test says with which message each attempt fails. */
async function start(failures: readonly (Error | undefined)[], useConptyDll?: boolean) {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => warned.mockRestore());
  const clock = createTestClock();
  const tried: IsolatedPtyProgram[] = [];
  const attempt = createPty(
    {
      command: process.execPath,
      args: [],
      cwd: '/',
      cols: 80,
      rows: 24,
      ...(useConptyDll !== undefined && { useConptyDll }),
    },
    {
      platform: 'win32',
      environment: process.env,
      applicationVersion: '1.2.3',
      loginShellEnvironmentAdditions: () => ({}),
      pathWithUserToolDirectories: (search = '') => search,
      clock,
      startIsolated(program) {
        // Read before the push, so the index is the number of this attempt. Past the end of the
        // list it is undefined and the start succeeds: with one failure given, the second attempt
        // works.
        const failure = failures[tried.length];
        tried.push(program);
        return {
          async whenReady() {
            // Time passes in each attempt, so a deadline worked out anew for the second would be
            // 1000 later and the comparison of times would fail.
            await clock.advance(1000);
            if (failure) throw failure;
          },
        } as PtyBackend;
      },
    },
    { accept: () => {}, signal: new AbortController().signal },
  );
  const outcome = await attempt.then(
    ({ fallback }) => (fallback ? 'fallback' : 'terminal'),
    (error: unknown) => String(error),
  );
  return { outcome, tried: tried.map((program) => program.useConptyDll), times: tried.map(({ startBy }) => startBy) };
}

const unavailable = new NeverStartedError('pty_backend_conpty_unavailable');

it("takes the system's pseudo-terminal where the application's own fails, in the same time", async () => {
  const { outcome, tried, times } = await start([unavailable]);
  expect([outcome, tried]).toEqual(['terminal', [true, false]]);
  expect(times[0]).toBe(times[1]);
  expect(await start([undefined], false)).toMatchObject({ outcome: 'terminal', tried: [false] });
});

it('tries nothing again for another reason, and never a program that may have run', async () => {
  // The message names conpty too, so it is the error's class alone that forbids the second
  // attempt.
  const ran = await start([new Error('conpty: pty_helper_exit_unconfirmed')]);
  expect(ran).toMatchObject({ outcome: 'Error: conpty: pty_helper_exit_unconfirmed', tried: [true] });
});
