/*
 * Drives the watchdog on a test clock against one container whose memory, processor time, ping
 * answers and call deadline are fields of a plain state object. The ports read that object at each
 * call, so a test assigns fields and then advances the clock second by second. A kill empties the
 * rows, and the tick after it finds nothing to watch and stops the timer. The last test passes the
 * collected diagnostics on to the capacity report.
 */
import { expect, test } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { PLUGIN_LIVENESS_CODES } from '#core/shared/plugin-api/lanes/liveness.ts';
import { pluginContainerBudgetProfile } from '../pages/budget-profile.ts';
import type { PluginContainerRow } from '../supervisor/contract.ts';
import { describePluginContainerCapacity } from './capacity-report.ts';
import { PLUGIN_CONTAINER_WATCHDOG_CODES as CODES } from './contract.ts';
import { PluginContainerWatchdog } from './watchdog.ts';

const shipped = pluginContainerBudgetProfile('linux');
/**
 * Both intervals are pinned because the seconds below are counted in one-second samples. The other
 * limits stay those of the linux profile, so changing them can move the expected times.
 */
const responsiveness = { ...shipped.responsiveness, pingIntervalMs: 5000 };
const profile = { ...shipped, sampleIntervalMs: 1000, responsiveness };
const sessions = [{ sessionId: 's', pluginId: 'sample', windowId: 1, holds: [] }];
const ROW: PluginContainerRow = { containerId: 'c', domain: 'package', windowId: 1, pid: 7, coldStartMs: 1, sessions };

function start() {
  const clock = createTestClock();
  // skewMs shifts only the time that the watchdog reads, not the moments at which its timer fires.
  const state = { rows: [ROW], cpu: 0, memoryMiB: 20, answers: true, callMs: 0, skewMs: 0 };
  const startedAt = clock.now();
  let cpuSeconds = 0;
  const watchdog = new PluginContainerWatchdog({
    clock: { ...clock, now: () => clock.now() + state.skewMs },
    profile,
    containers: () => state.rows,
    // A tick asks for metrics once, so cpu: 1 adds one processor second to each one-second sample,
    // which comes to 100 percent. The pid must match ROW's, or the container would get no figures.
    metrics: () => [
      { pid: 7, workingSetKiB: state.memoryMiB * 1024, cpuSeconds: (cpuSeconds += state.cpu), createdAt: 1 },
    ],
    ping: () => (state.answers ? Promise.resolve() : Promise.reject(new Error('silent'))),
    // The deadline counts from the start of the test. Without callMs there is none, and any
    // processor use is unasked.
    deadlineAt: () => (state.callMs > 0 ? startedAt + state.callMs : null),
    kill: () => void (state.rows = []),
    publish() {},
  });
  watchdog.start();
  const codes = (): string[] => watchdog.recent().map(({ code }) => code);
  return { clock, state, watchdog, codes, pass: (seconds: number) => clock.advance(seconds * 1000) };
}

// The number is the second at which the container should end. One that spins unasked still lives
// after 12 seconds and is gone after 14.
test.each<[string, object, number, string[]]>([
  ['eats memory', { memoryMiB: 1024 }, 3, [CODES.memoryExceeded]],
  ['spins unasked', { cpu: 1 }, 13, [CODES.cpuExceeded]],
  ['spins past its call', { cpu: 1, callMs: 30_000 }, 40, [CODES.cpuExceeded]],
  ['hangs', { answers: false }, 31, [CODES.unresponsive, PLUGIN_LIVENESS_CODES.idleRecovery]],
  ['hangs in a call', { answers: false, callMs: 60_000 }, 60, [CODES.unresponsive, PLUGIN_LIVENESS_CODES.deadline]],
])('a container that %s is ended in time and no sooner', async (_name, behaviour, seconds, expected) => {
  const { state, pass, codes, clock } = start();
  Object.assign(state, behaviour);
  await pass(seconds - 1);
  expect(state.rows).toHaveLength(1);
  // The second of these two ticks finds the rows empty and stops the timer, hence no pending
  // timers.
  await pass(2);
  expect([state.rows, codes(), clock.pendingTimers]).toEqual([[], expected, 0]);
});

test('a lasting soft excess sheds background work until it has been calm as long', async () => {
  const { state, pass, watchdog } = start();
  state.memoryMiB = 600;
  await pass(12);
  expect(watchdog.reading('c')).toEqual({ cpuPercent: 0, memoryMiB: 600, lagMs: 0, state: 'ok' });
  await pass(1);
  // The only session sits in window 1, so the same plugin isn't held back in window 2.
  expect([watchdog.isShedding('sample', 1), watchdog.isShedding('sample', 2)]).toEqual([true, false]);
  state.memoryMiB = 20;
  await pass(11);
  expect(watchdog.isShedding('sample', 1)).toBe(false);
});

test("the machine's sleep is not the container's silence", async () => {
  const { state, pass, codes } = start();
  state.answers = false;
  await pass(3);
  // The next tick sees a gap of 3,601,000 ms where 1000 were due. The three silent seconds before
  // it must not add up with that hour to a finding.
  Object.assign(state, { skewMs: 3_600_000, answers: true });
  await pass(60);
  expect(codes()).toEqual([]);
});

test('a hook keeps the tick going without any container', async () => {
  const { state, pass, watchdog, clock } = start();
  state.rows = [];
  let samples = 0;
  const remove = watchdog.onSample(() => (samples += 1));
  await pass(3).then(remove);
  // The fourth tick finds neither rows nor hooks and stops before any hook is called, so the count
  // stays at 3.
  await pass(1);
  expect([samples, clock.pendingTimers]).toEqual([3, 0]);
});

test("the report puts the asking window's containers first, and names an end for lack of memory", () => {
  const { watchdog } = start();
  // The first reason holds the letters "oom" only inside "room" and must not count as lack of
  // memory.
  for (const reason of ['no room', 'crashed (OOM)']) watchdog.containerEnded({ ...ROW, plugins: ['a', 'a'], reason });
  const report = describePluginContainerCapacity({
    windowId: 2,
    containers: [ROW, { ...ROW, windowId: 2, pid: null }, { ...ROW, windowId: 2, domain: 'product' }],
    usage: { mainWorkers: 3, unsignedContainers: 2 },
    profile,
    recent: watchdog.recent(),
    reading: () => null,
  });
  // Window 1's container is first in the input and last here. With no reading, a row without a pid
  // is starting and one with a pid is warming.
  expect(report.containers.map(({ thisWindow, domain, state }) => `${thisWindow} ${domain} ${state}`)).toEqual([
    'true product warming',
    'true package starting',
    'false package warming',
  ]);
  expect(report.diagnostics).toMatchObject([{ code: CODES.oom, plugins: ['a'] }]);
});
