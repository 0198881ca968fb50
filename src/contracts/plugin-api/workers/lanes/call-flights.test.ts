/*
 * Drives `BrokerCallFlights` on a test clock, so deadlines pass only when a test advances it. Each
 * test starts calls through `setUp`, settles their work by hand, and compares the outcome, the
 * signal and the pending timers. The last test checks the deadline filter alone.
 */
import { expect, test, vi } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import { BrokerCallFlights, latestPluginDeadline, type BrokerCallEffect } from './call-flights.ts';

function setUp() {
  const clock = createTestClock(1000);
  const ports = { clock, onLateResult: vi.fn(), onCleanupError: vi.fn() };
  const flights = new BrokerCallFlights(ports);
  const start = (requestId: string, deadlineAt: number) => {
    const work = Promise.withResolvers<string>();
    const effects: BrokerCallEffect[] = [];
    // A rejection is turned into its code, or its message without one, so a test can await success
    // and failure alike and none goes unhandled.
    const outcome = flights
      .run(requestId, deadlineAt, (effect) => {
        effects.push(effect);
        return work.promise;
      })
      .catch((error: Error & { code?: string }) => error.code ?? error.message);
    // `run` calls the work synchronously, so the effect is there already; it stays undefined when
    // the call was refused.
    return { work, effect: effects[0], outcome };
  };
  return { ...ports, flights, start };
}

test('a call that ends in time answers its value or failure, and keeps its signal and no timer', async () => {
  const { clock, flights, start } = setUp();
  const [first, second] = [start('a', 2000), start('b', 5000)];
  await clock.advance(400);
  // 1000 + 400 leaves 600 until 2000; liveness follows the later call, at 5000.
  expect([first.effect?.remainingMs(), flights.livenessDeadlineAt]).toEqual([600, 5000]);
  expect(await start('a', 9000).outcome).toMatch('in flight already');
  first.work.resolve('done');
  second.work.reject(new Error('broken'));
  expect([await first.outcome, await second.outcome]).toEqual(['done', 'broken']);
  await expect(flights.run('c', 5000, () => expect.unreachable('at once'))).rejects.toThrow('at once');
  expect([first.effect?.signal.aborted, clock.pendingTimers, flights.livenessDeadlineAt]).toEqual([false, 0, null]);
});

test.each([
  ['plugin_broker_timeout', ({ clock }) => clock.advance(1000)],
  ['plugin_broker_cancelled', ({ flights }) => flights.cancel('a')],
  ['plugin_broker_stopped', ({ flights }) => flights.dispose()],
] satisfies [string, (scene: ReturnType<typeof setUp>) => unknown][])(
  '%s ends a call whose work goes on, and its late value is handed over once',
  async (code, end) => {
    const scene = setUp();
    const { work, effect, outcome } = scene.start('a', 2000);
    await Promise.resolve(end(scene));
    expect([await outcome, effect?.signal.reason.code, scene.clock.pendingTimers]).toEqual([code, code, 0]);
    const failure = new Error('release failed');
    scene.onLateResult.mockImplementation(() => {
      throw failure;
    });
    work.resolve('late');
    // Waiting lets the late value arrive, and shows that no second hand-over follows.
    await scene.clock.advance(5000);
    expect([scene.onLateResult.mock.calls, scene.onCleanupError.mock.calls]).toEqual([[['late']], [[failure]]]);
  },
);

// Landing compares the flight itself, not just its id. Otherwise the old rejection would remove
// the fresh entry, and 'fresh' would count as late, leaving its promise pending.
test('the late end of a cancelled call leaves a later call of that id alone', async () => {
  const { clock, flights, start } = setUp();
  const old = start('a', 2000);
  flights.cancel('a');
  const fresh = start('a', 3000);
  old.work.reject(new Error('aborted'));
  // Now 2500: past the old deadline of 2000, before the fresh one of 3000.
  await clock.advance(1500);
  fresh.work.resolve('fresh');
  expect(await fresh.outcome).toBe('fresh');
});

test('no work starts past its deadline or after the end', async () => {
  const { flights, start } = setUp();
  // The clock stands at 1000 as well: a deadline equal to now has passed.
  const overdue = start('a', 1000);
  flights.dispose();
  const stopped = start('b', 2000);
  expect([overdue.effect, stopped.effect]).toEqual([undefined, undefined]);
  expect([await overdue.outcome, await stopped.outcome]).toEqual(['plugin_broker_timeout', 'plugin_broker_stopped']);
});

test('only positive whole numbers are deadlines', () => {
  expect([latestPluginDeadline(5, null, 9.5, Infinity, 7), latestPluginDeadline(0, -1, undefined)]).toEqual([7, null]);
});
