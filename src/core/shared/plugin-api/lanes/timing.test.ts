/*
 * Pins down when lane frames leave, when a silent peer is given up, when a dispatch may be posted
 * and how many slots each kind of work gets. Time is a plain number or a fixed clock, so no test
 * waits for a timer; only promises move the work on. The two dispatch tests share `startTurn`,
 * which leaves it to the test when the lease arrives. The others build their object directly, and
 * no state passes between tests.
 */
import { expect, test, vi } from 'vitest';
import { pluginBrokerWorkload, PluginBrokerWorkloadBudget, type PluginBrokerWorkload } from './broker-workloads.ts';
import { PluginLaneControlBatches } from './control-batches.ts';
import { WorkerServiceDispatchTurn, type WorkerServiceDispatchLease } from './dispatch-turn.ts';
import { isPluginContainerLoaderFrame } from './frames.ts';
import { PLUGIN_LIVENESS_CODES, PluginLiveness } from './liveness.ts';
import { wire } from './testing.ts';

test("a turn's credit and control messages leave in as few valid frames as hold them", async () => {
  const [data, control]: [unknown[], unknown[]] = [[], []];
  const batches = new PluginLaneControlBatches(
    { postMessage: (frame) => data.push(frame) },
    { postMessage: (frame) => control.push(frame) },
  );
  // One credit frame holds 256 at most, so 257 single credits leave as 256 and 1.
  for (let count = 0; count < 257; count += 1) batches.credit(1);
  for (let seq = 1; seq <= 300; seq += 1) batches.control(wire('heartbeat-ack', { seq }));
  // Both loops run in one turn, and nothing has left before this wait.
  await Promise.resolve();
  expect(data).toEqual([256, 1].map((messages) => ({ frame: 'credit', messages })));
  expect(control.map((frame) => isPluginContainerLoaderFrame('control', frame))).toEqual([true, true]);
  expect(() => batches.credit(0)).toThrow('Invalid plugin lane credit batch');
});

test("an episode's deadline never moves later, and an idle one stays idle", () => {
  const liveness = new PluginLiveness();
  // The first miss opens an episode with the given deadline, here 100. The later 500 on the next
  // line can't move it.
  expect(liveness.missed(0, 100, 10)).toEqual({ suspected: true, deadlineAt: 100, termination: null });
  expect(liveness.missed(5, 500, 10)).toEqual({ suspected: false, deadlineAt: 100, termination: null });
  // Null means that no deadline is pending, so the idle time counts: 10 + 10 = 20, which is
  // earlier than 100.
  expect(liveness.missed(10, null, 10).deadlineAt).toBe(20);
  // At 20 the idle limit is reached, and the new deadline of 500 doesn't turn the episode back
  // into a busy one.
  expect(liveness.missed(20, 500, 10).termination).toBe(PLUGIN_LIVENESS_CODES.idleRecovery);
  expect([liveness.recovered(), liveness.recovered()]).toEqual([true, false]);
  // Recovery ended the old episode. This one opens at 50 with its deadline of 40 already past, so
  // the first miss terminates.
  expect(liveness.missed(50, 40, 10).termination).toBe(PLUGIN_LIVENESS_CODES.deadline);
});

function startTurn(now: number) {
  const lease = Promise.withResolvers<WorkerServiceDispatchLease>();
  const signals: AbortSignal[] = [];
  const prepareDispatch = (_request: unknown, signal: AbortSignal) => (signals.push(signal), lease.promise);
  const turn = new WorkerServiceDispatchTurn({ prepareDispatch, clock: { now: () => now } }, { deadlineAt: 100 });
  const [post, fail, close] = [vi.fn(), vi.fn(), vi.fn(() => Promise.resolve())];
  turn.run(post, fail);
  const grant = (): Promise<unknown> => (lease.resolve({ close }), lease.promise);
  // `signals[0]` is there only because `run` calls `prepareDispatch` before it returns.
  return { turn, post, fail, close, grant, signal: signals[0]! };
}

test('a dispatch is posted with its lease, whose close it awaits with a live signal', async () => {
  // 99 is the last whole number before the deadline of 100.
  const { turn, post, close, grant, signal } = startTurn(99);
  await grant();
  const closing = turn.close();
  expect([post.mock.calls.length, signal.aborted, turn.close()]).toEqual([1, false, closing]);
  await closing;
  expect([close.mock.calls.length, signal.aborted]).toEqual([1, true]);
});

test('a lease that comes after the deadline or the end posts nothing, and is closed once', async () => {
  // A clock that stands exactly at the deadline counts as expired.
  const [late, ended] = [startTurn(100), startTurn(0)];
  ended.turn.abandon();
  await Promise.all([late.grant(), ended.grant()]);
  expect(late.fail).toHaveBeenCalledWith(new Error('Service dispatch deadline expired'));
  // The late lease has been closed already, and abandoning the turn must not close it again.
  late.turn.abandon();
  for (const { post, close } of [late, ended])
    expect([post.mock.calls.length, close.mock.calls.length]).toEqual([0, 1]);
});

test.each<[string, unknown[], PluginBrokerWorkload]>([
  ['agents.ledger.read', [], 'background'],
  ['agents.ledger.publishAbort', [], 'interactive'],
  ['hostservice.call', ['agent-sessions', 'list'], 'background'],
  ['hostservice.call', ['agent-sessions', 'send'], 'interactive'],
  ['agents.tasks.execute', ['watch.next'], 'observer'],
  ['process.sidecarCall', [null, '/__host/relay-next'], 'observer'],
  ['terminal.write', [], 'interactive'],
  ['fs.stat', [], 'background'],
])('%s %j is %s work outside an invocation', (method, args, workload) => {
  // The same call made within an invocation is interactive, whatever its method and arguments.
  expect([pluginBrokerWorkload(method, args), pluginBrokerWorkload(method, args, 'i')]).toEqual([
    workload,
    'interactive',
  ]);
});

test('background work takes half of the slots at most, and observers a quarter', () => {
  const budget = new PluginBrokerWorkloadBudget();
  const fill = (workload: PluginBrokerWorkload): number =>
    Array.from({ length: 9 }, (_, index) => budget.admit(`${workload}${index}`, workload, 8)).filter(Boolean).length;
  // Of 8 slots, observers get 2. They count towards the half for background work, which leaves it
  // 4 - 2 = 2, and interactive work fills the other 4.
  expect([fill('observer'), fill('background'), fill('interactive')]).toEqual([2, 2, 4]);
  budget.release('observer0');
  // The ids are tried again from 0, but the other observer still holds its slot, so only one is
  // admitted.
  expect(fill('observer')).toBe(1);
});
