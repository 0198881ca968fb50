/*
 * Tests the helpers around a worker's runtime: readiness, compute workers, broker answers, failure
 * reports and the reading of resource text. Where deadlines matter, a test clock is moved by hand,
 * so they expire at exact points. Mocks take the place of the launcher, the broker and the host's
 * API, and their call counts carry much of the proof.
 */
import { expect, test, vi } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { PluginCallTokenLedger } from '#core/shared/plugin-api/failures/token-ledger.ts';
import { PluginBrokerTraffic } from './broker-traffic.ts';
import { type PluginComputeRealm, PluginComputeWorkers } from './compute-workers.ts';
import type { PluginWorkerRuntimeOptions } from './contract.ts';
import { PluginRuntimeReadiness } from './readiness.ts';
import { createWorkerRuntimeReports } from './reports.ts';
import { openPluginResourceText } from './resource-text.ts';

/**
 * Turns a rejection into its message. Wrapping a promise at once also means that its rejection is
 * handled before the clock moves.
 */
const textOf = (outcome: Promise<unknown>) => outcome.catch(({ message }) => message);

test('a ready hook runs once, in the turn of its first caller; a later caller has its own deadline', async () => {
  const clock = createTestClock();
  const hook = Promise.withResolvers<void>();
  // The hook's promise carries a deadline of its own, which has to show up in the phase while the
  // hook runs.
  const runtime = { ready: vi.fn(() => Object.assign(hook.promise, { deadlineAt: 7 })) };
  const phase = { turn: 'activation' };
  // Joins at once, so the test sees the deadlines of readiness itself and not those of a
  // lifecycle.
  const joinReadiness = vi.fn((_own: string, _provider: string, _at: number, join: () => Promise<void>) => join());
  const readiness = new PluginRuntimeReadiness({ clock, projection: () => ({ phase }), lifecycle: { joinReadiness } });
  const first = readiness.ready(runtime, 1000, undefined, 'first');
  const second = textOf(readiness.ready(runtime, 10, undefined, 'second'));
  await clock.advance(10);
  expect(await second).toBe('Plugin readiness join deadline expired');
  // The second caller's 10 ms are over, but that ended its own wait alone: the hook still runs in
  // the turn of the first.
  expect(phase).toMatchObject({ turn: 'first', readyDeadlineAt: 7 });
  hook.resolve();
  await first;
  await readiness.ready(runtime, 10, undefined, 'third');
  expect(phase).toMatchObject({ turn: 'activation', readyDeadlineAt: undefined });
  // Three callers, yet one run of the hook and one join, and no timer is left.
  expect([runtime.ready.mock.calls.length, joinReadiness.mock.calls.length, clock.pendingTimers]).toEqual([1, 1, 0]);
});

test('compute workers: a late one is stopped, a stopped one is not missed, and starts are limited', async () => {
  const clock = createTestClock();
  const [stop, onGone] = [vi.fn(), vi.fn()];
  const late = Promise.withResolvers<PluginComputeRealm>();
  const start = vi.fn(async (_name: string, _gone: (error: string) => void): Promise<PluginComputeRealm> => ({ stop }));
  const manifest = { workerEntries: ['sum.js'] };
  const compute = new PluginComputeWorkers({ manifest, pluginId: 'sample', launcher: { start }, onGone, clock });
  expect(await textOf(compute.start('other'))).toMatch('not declared in plugin.json: other (declared: sum)');
  // The next start hangs until `late` resolves; later ones use the default and succeed at once.
  start.mockReturnValueOnce(late.promise);
  const slow = textOf(compute.start('sum'));
  expect(await textOf(compute.start('sum'))).toMatch('already running');
  // Reaches the start limit of 15 s before the worker arrives. The worker that then comes too late
  // has to be stopped, which is the first call of `stop`.
  await clock.advance(15_000);
  late.resolve({ stop });
  expect(await slow).toBe('Compute worker sum did not start within 15s');
  // Eleven starts and stops. With the slow start that makes twelve starts in the minute, and with
  // the late worker twelve stops. The undeclared and the repeated start don't count, or this loop
  // would hit the limit.
  for (let count = 1; count < 12; count++) await compute.start('sum').then(() => compute.stop('sum'));
  // The crash comes from a worker already stopped, so `onGone` must stay silent.
  start.mock.lastCall![1]('crashed');
  expect([stop.mock.calls.length, onGone.mock.calls]).toEqual([12, []]);
  expect(await textOf(compute.start('sum'))).toMatch('rate limit reached (12 per minute)');
  // A minute later there is room again. This worker is still running when it crashes, so `onGone`
  // hears of it.
  await clock.advance(60_000);
  await compute.start('sum');
  start.mock.lastCall![1]('crashed');
  expect([compute.isRunning('sum'), onGone.mock.calls]).toEqual([false, [['sum', 'crashed']]]);
});

// The first code is in the file system's style, so the text with the path shrinks to the code. The
// second has lower-case letters and keeps its text.
test.each([
  ['ENOSPC', "ENOSPC: no space left on device, open '/home/person/ledger.json'", 'ENOSPC'],
  ['ledger_limit_exceeded', 'ledger_limit_exceeded: too large', 'ledger_limit_exceeded: too large'],
])('a plugin hears of a failure with %s by its text, but of no path', async (code, message, error) => {
  const post = vi.fn();
  const clock = createTestClock();
  const ports = {
    clock,
    tokens: new PluginCallTokenLedger(),
    wire: ['agents.ledger.read'],
    post,
    protocolFailure: post,
  };
  const broker = { call: () => Promise.reject(Object.assign(new Error(message), { code })) };
  const options = { plugin: { id: 'sample' }, broker } as unknown as PluginWorkerRuntimeOptions;
  const call = { type: 'broker-call', requestId: 'r', method: 'agents.ledger.read', args: [] } as const;
  new PluginBrokerTraffic(options, ports).call(call as unknown as Parameters<PluginBrokerTraffic['call']>[0]);
  // `call` returns before the broker's rejection is handled, so the answer has to be waited for.
  await vi.waitFor(() =>
    expect(post).toHaveBeenCalledWith(expect.objectContaining({ requestId: 'r', ok: false, error })),
  );
});

test('refusals of one kind share a row of the journal, and a failed command is shown', () => {
  const internals = { notify: vi.fn(), reportEnvironment: vi.fn() };
  const reports = createWorkerRuntimeReports('sample', { internals, reportFailure() {} });
  // The part in brackets, even nested ones, is cut from the row's id, so both refusals end up as
  // "Too many".
  reports.onBudgetRefused('Too many (3 (of 2))');
  reports.onBudgetRefused('Too many (4)');
  reports.onCommandFailed('run', new Error('broken'));
  expect(new Set(internals.reportEnvironment.mock.calls.map(([{ id }]) => id))).toEqual(
    new Set(['plugin:budget:sample:Too many', 'plugin:command-failed:sample:run']),
  );
  // One notice in all: the refusals go to the journal without one.
  expect(internals.notify.mock.calls).toEqual([[expect.stringMatching(/run.*: broken$/), true]]);
});

test('a resource is read whole from a host that answers in part, and no more once it is closed', async () => {
  const lines = Array.from({ length: 1100 }, (_, index) => `${index}`);
  // One mock serves both ways of closing, and it rejects: a failed close must not disturb the
  // reader.
  const close = vi.fn(() => Promise.reject(new Error('gone')));
  const api = {
    openResourceText: async () => ({ stream: 1, lines: lines.length, bytes: 5000 }),
    // Gives at most 300 lines a call, so 1100 lines take at least four reads.
    readResourceTextLines: async (_stream: number, start: number) => lines.slice(start, start + 300),
    closeResourceText: close,
    closeResource: close,
  };
  const reader = await openPluginResourceText(api, 'ref', 'p');
  // A start outside the text is moved to the nearest line, and a count of 0 still gives one line.
  expect([await reader.read(-5, 2), await reader.read(9999, 0)]).toEqual([['0', '1'], ['1099']]);
  expect(await reader.readAll(5000)).toBe(lines.join('\n'));
  // The joined text has 4389 characters, below this limit. The refusal shows that the 5000 bytes
  // the host declared are what counts.
  await expect(reader.readAll(4999)).rejects.toThrow('exceeds the view limit');
  // Begun before the close and not awaited, so the close has to reject a read under way.
  const pending = reader.read(0, 1);
  reader.close();
  reader.close();
  await expect(pending).rejects.toThrow('reader is closed');
  await expect(
    openPluginResourceText({ ...api, openResourceText: () => Promise.reject(new Error('no')) }, 'ref', 'p'),
  ).rejects.toThrow('no');
  expect(close).toHaveBeenCalledTimes(3);
});
