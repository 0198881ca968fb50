/*
 * Drives the host end and the loader end of the plugin lanes over a test network and a test clock.
 * A helper builds both sides, sends the init and empties their logs, and the tests then exchange
 * messages, let the network settle and compare what was heard or reported as a fault. Random
 * traffic checks that slots and timers are given back. The host group covers queueing, credit,
 * deactivation and heartbeats as well as breaches by the container, and the loader group covers
 * breaches that fault the session.
 */
import { describe, expect, test } from 'vitest';
import { createTestClock } from '../../lifecycle/testing.ts';
import { seededRandom } from '../../testing/random-steps.ts';
import { stampPluginLaneEnvelope } from './envelope.ts';
import { PLUGIN_LANE_RESERVE_WAIT_MS } from './limits.ts';
import { PLUGIN_LIVENESS_CODES as LIVENESS } from './liveness.ts';
import {
  command,
  INIT,
  runRandomTraffic,
  SESSION,
  SMALL_GRANTS,
  TestConsumer,
  TestNetwork,
  TestWorker,
  wire,
} from './testing.ts';

/**
 * Appears both as the text of an error thrown at the sender and as the `error` of a failed reply.
 */
const EXHAUSTED = 'plugin_lane_queue_exhausted';

/**
 * Builds a fresh world for a test, with the same small grants at both ends so that windows fill up
 * after little traffic.
 */
async function start() {
  const [clock, network] = [createTestClock(), new TestNetwork()];
  const [hostSide, loaderSide] = network.lanes();
  const consumer = new TestConsumer(hostSide, SMALL_GRANTS, clock);
  const worker = new TestWorker(network, loaderSide, SMALL_GRANTS);
  consumer.lanes.send(INIT);
  await network.settle();
  // The traffic of the start is forgotten, so a test can compare the whole log with its own
  // messages.
  consumer.heard.length = worker.heard.length = 0;
  const pass = async (seconds: number): Promise<void> => {
    // Moves on one second at a time and settles after each, so that heartbeats and their answers
    // cross as they would in real time. One large step would leave no chance to answer in between.
    for (let second = 0; second < seconds; second += 1) await clock.advance(1000).then(() => network.settle());
  };
  return { clock, network, hostSide, loaderSide, consumer, worker, lanes: consumer.lanes, pass };
}

type World = Awaited<ReturnType<typeof start>>;
/**
 * A message with the envelope of this session, for tests that hand frames to an end directly and
 * so bypass the usual stamping.
 */
const stamped = (type: string, members?: object) => stampPluginLaneEnvelope(wire(type, members), SESSION);
const times = (count: number, act: (index: number) => unknown): void =>
  Array.from({ length: count }).forEach((_, index) => act(index));

// The seed fixes the random steps, so a failing run can be repeated by its number.
test.each([1, 2, 3, 4, 5, 6, 7, 8])(
  'random traffic with cancels leaves no fault and no slot (seed %i)',
  async (seed) => {
    const world = await start();
    const { consumer, worker, lanes, clock } = world;
    await runRandomTraffic(seededRandom(seed), world, { methods: ['problems.all'], viewEvents: true });
    expect([...consumer.faults, ...worker.faults]).toEqual([]);
    expect([...consumer.calls, ...worker.calls]).toEqual([]);
    // Once traffic is over, neither end may hold a reserved slot, and with no call in flight the
    // liveness deadline must be null. A leaked slot would show here even though no fault was
    // raised.
    expect([lanes.reservedSlots, worker.loader.reservedSlots, lanes.livenessDeadlineAt]).toEqual([0, 0, null]);
    lanes.close();
    // Closing must also stop the heartbeat timer and any timer of a call that waits.
    expect(clock.pendingTimers).toBe(0);
  },
);

describe('the host end', () => {
  test('interleaves large results, and lets nothing else pass them', async () => {
    const { network, consumer, worker } = await start();
    for (const id of ['a', 'b']) worker.call(id, 'problems.all');
    await network.settle();
    // Each value is far larger than the window, so it has to go in many parts.
    for (const id of ['a', 'b']) consumer.answer(id, 'x'.repeat(600_000));
    consumer.call(command('c'));
    await network.settle();
    const order = worker.heard.map(({ requestId }) => requestId).join('');
    // The first answer is queued alone and leads with one or more parts, then the two alternate as
    // each yields after sending. The command comes last because it is not a broker answer and
    // can't pass them.
    expect(order).toMatch(/^a+(?:ba){5,}a?b+c$/);
  });

  test('a result that is cancelled in the queue, comes after its cancel or meets the close is given back', async () => {
    const { network, lanes, worker, loaderSide } = await start();
    const fates: string[] = [];
    const answer = (requestId: string): void =>
      lanes.send(wire('broker-result', { requestId, ok: true, value: 'x'.repeat(600_000) }), {
        // Must not run for any of the three. Sending some parts isn't enough, since it stands for
        // a result that has left as a whole.
        transferred: () => fates.push(`${requestId} left`),
        discarded: () => fates.push(`${requestId} back`),
      });
    for (const id of ['queued', 'late', 'closed']) worker.call(id, 'problems.all');
    await network.settle();
    // Frames for the loader now stay undelivered, so no credit comes back and the large results
    // can't finish.
    loaderSide.data.held = true;
    answer('queued');
    answer('closed');
    worker.cancel('queued');
    worker.cancel('late');
    await network.settle();
    // Its cancel has already arrived, so the sender hands the value back at once instead of
    // queueing it.
    answer('late');
    lanes.close();
    // The order follows the events: the cancel removes the first from the queue, the second is
    // refused on sending, and the third is still queued at the close.
    expect(fates).toEqual(['queued back', 'late back', 'closed back']);
  });

  test('what no empty window takes is refused at once and holds up nothing', async () => {
    const { network, consumer, lanes, worker } = await start();
    const huge = 'x'.repeat(300_000);
    consumer.call(wire('invoke-service', { requestId: 'big', args: [huge] }));
    // Neither a call nor a reply, so there is no one to send a failure to, and the sender itself
    // gets the error.
    expect(() => lanes.send(wire('setting-changed', { key: 'a', value: huge }))).toThrow(EXHAUSTED);
    lanes.send(wire('service-callback-result', { requestId: 'reply', ok: true, value: huge }));
    consumer.call(command('next'));
    await network.settle();
    // The oversized call fails by a reply made on the host side, and the worker hears nothing of
    // it.
    expect(consumer.heard).toEqual([wire('service-result', { requestId: 'big', ok: false, error: EXHAUSTED })]);
    // The oversized reply arrives as a failure, so the worker's call still ends, and the small
    // command behind it gets through.
    expect(worker.heard).toMatchObject([{ requestId: 'reply', ok: false, error: EXHAUSTED }, { requestId: 'next' }]);
  });

  test('a call without a slot waits, is cancelled unsent, or fails when its time is over', async () => {
    const { network, consumer, lanes, worker, pass } = await start();
    // Eight calls, c0 to c7, get a slot, and c8, c9 and c10 wait.
    times(11, (index) => consumer.call(command(`c${index}`)));
    // Still waiting, so it is taken out locally and its call ends before the network has settled.
    lanes.send(wire('cancel-command', { requestId: 'c8' }));
    expect(consumer.calls.has('c8')).toBe(false);
    await network.settle();
    worker.answer('c0');
    await network.settle();
    // The answer to c0 frees one slot. As c8 is gone, c9 takes it, and c10 goes on waiting.
    expect([...worker.asked.keys()].join()).toBe('c1,c2,c3,c4,c5,c6,c7,c9');
    await pass(PLUGIN_LANE_RESERVE_WAIT_MS / 1000);
    // No further slot came free, so c10 fails when the longest wait is over.
    expect(consumer.heard.at(-1)).toEqual(wire('command-result', { requestId: 'c10', ok: false, error: EXHAUSTED }));
  });

  test('credit returns in the order of arrival, and only for what the consumer kept', async () => {
    const { network, consumer, lanes, worker, loaderSide } = await start();
    loaderSide.data.held = true;
    // The loop assigns the property itself: the consumer keeps the first log and is done with the
    // second at once.
    for (consumer.defers of [true, false]) {
      worker.send(wire('log'));
      await network.settle();
    }
    // The second message is consumed, but the first, which arrived earlier, is not, so no credit
    // may leave yet.
    expect(loaderSide.data.inbox).toEqual([]);
    lanes.consumeProjectedData(1);
    // Consuming the first completes the run from the front, and both are credited in one frame.
    expect(loaderSide.data.inbox).toEqual([{ frame: 'credit', messages: 2 }]);
    // Nothing is kept any more, so claiming one more message is a fault and returns no credit.
    lanes.consumeProjectedData(1);
    expect(consumer.faults).toEqual(['workbench credited unprojected physical data']);
  });

  test('a deactivation is a fence and an order, and only the order has an outcome', async () => {
    const { network, consumer, lanes, worker } = await start();
    lanes.send(wire('deactivate', { requestId: 'd' }));
    await network.settle();
    expect(worker.heard.map(({ type }) => type)).toEqual(['lifecycle-fence', 'lifecycle-deactivate']);
    const failed = { outcome: 'failed', code: 'plugin_deactivate_failed' };
    // The ack of the fence produces nothing for the consumer.
    worker.post('control', wire('lifecycle-ack', { requestId: 'd', stage: 'fence', outcome: 'ok' }));
    worker.post('control', wire('deactivate-progress', { requestId: 'd' }));
    worker.post('control', wire('lifecycle-ack', { requestId: 'd', stage: 'deactivate', ...failed }));
    // Comes after the outcome and must not be heard, hence the single progress message below.
    worker.post('control', wire('deactivate-progress', { requestId: 'd' }));
    await network.settle();
    expect(consumer.heard).toEqual([
      wire('deactivate-progress', { requestId: 'd' }),
      wire('deactivation-failed', { requestId: 'd', error: failed.code }),
    ]);
  });

  test('a silent worker recovers, or ends when its call or its allowance does', async () => {
    const { consumer, worker, pass } = await start();
    // A minute with a worker that answers must leave no report, or the comparison below would
    // fail.
    await pass(60);
    worker.ports.control.held = true;
    // Long enough for suspicion but not for the end, so the acks released afterwards still count
    // as a recovery.
    await pass(25);
    worker.ports.control.held = false;
    await pass(1);
    // Taking the reports out leaves an empty list for the second half.
    expect(consumer.reports.splice(0)).toEqual([LIVENESS.unresponsive, LIVENESS.recovered]);
    consumer.call(command('slow', 90_000));
    worker.ports.control.held = true;
    // The call runs for 90 seconds. At 85 the worker has long been silent, yet the call's deadline
    // still protects it.
    await pass(85);
    expect(consumer.faults).toEqual([]);
    // Now at 95 seconds, past the deadline, so the worker is ended with the deadline code and not
    // for silence alone.
    await pass(10);
    expect(consumer.reports).toEqual([LIVENESS.unresponsive, LIVENESS.deadline]);
    expect(consumer.faults).toEqual([
      `${LIVENESS.deadline}: the plugin Worker did not recover its control-lane heartbeat`,
    ]);
  });

  test.each<['data' | 'control', unknown, string]>([
    ['data', { frame: 'credit', messages: 1 }, 'returned credit it was never charged'],
    ['data', { frame: 'credit', messages: 0.5 }, 'sent an invalid data lane frame'],
    ['data', { frame: 'lane-bind', lane: 'data', sessionId: SESSION.sessionId }, 'bound its data lane twice'],
    ['data', { frame: 'wire', message: stamped('heartbeat-ack') }, 'sent an invalid data lane frame'],
    ['data', { frame: 'wire', message: { ...stamped('log'), generation: 'b' } }, 'sent a stale lane envelope'],
    [
      'data',
      { frame: 'wire', message: stamped('log', { text: 'x'.repeat(300_000) }) },
      'sent uncredited physical data',
    ],
    ['control', { frame: 'control-batch', messages: [] }, 'sent an invalid control lane frame'],
    ['control', { frame: 'control-batch', messages: [], credit: 1 }, 'returned uncharged batch credit'],
    ['control', { frame: 'control-batch', messages: [wire('heartbeat-ack')] }, 'sent a stale control batch'],
  ])('fails a container that breaks the protocol: %s, %#', async (lane, frame, breach) => {
    const { consumer, lanes } = await start();
    // Handed straight to the host end, so the fault is there at once and the network needn't
    // settle.
    lanes.fromLoader(lane, frame);
    expect(consumer.faults).toEqual([`the plugin container ${breach}`]);
  });
});

describe('the loader end', () => {
  const cycle: Record<string, unknown> = {};
  // An object that contains itself, for the case where a value is reached more than once.
  cycle['self'] = cycle;
  // Cancels 65 calls that were never made, so that the loader has to keep a record of each.
  const cancels = (worker: TestWorker) =>
    times(65, (index) => worker.post('control', wire('broker-cancel', { requestId: `c${index}` })));

  // Each row pairs a part of the expected fault with the act that causes it. The array of 2 ** 30
  // has no elements, only a length, so it costs little to make. Of the nine calls, c0 to c7 take
  // the eight slots and c8 finds none.
  test.each<[string, (world: World) => unknown]>([
    ['refuses to forward (value)', ({ worker }) => worker.post('data', wire('log', { text: new Map() }))],
    ['refuses to forward (shared)', ({ worker }) => worker.post('data', wire('log', { cycle }))],
    ['refuses to forward (size)', ({ worker }) => worker.post('data', wire('log', { list: Array(2 ** 30) }))],
    [
      'refuses to forward (port)',
      ({ worker }) => worker.ports.data.other.onmessage?.({ data: stamped('log'), ports: [1] }),
    ],
    ['sent a stale lane envelope', ({ worker }) => worker.ports.data.postMessage(7)],
    ['sent heartbeat on the data lane', ({ worker }) => worker.post('data', wire('heartbeat'))],
    ['sent log on the control lane', ({ worker }) => worker.post('control', wire('log'))],
    ['returned credit it was never charged', ({ worker }) => worker.post('data', wire('lane-credit', { messages: 1 }))],
    ['data message without credit', ({ worker }) => times(257, () => worker.post('data', wire('log')))],
    [
      'without a free terminal slot (fs.stat; slots=8; bytes=262144; grant=524288)',
      ({ worker }) =>
        times(9, (index) => worker.post('data', wire('broker-call', { requestId: `c${index}`, method: 'fs.stat' }))),
    ],
    [
      'control lane (flood)',
      ({ worker }) => times(5000, () => worker.post('control', wire('heartbeat-ack', { seq: 9 }))),
    ],
    ['exceeded bounded broker cancellation records', ({ worker }) => cancels(worker)],
    [
      'an init this session refuses',
      ({ worker }) => worker.loader.fromHost('data', { frame: 'wire', message: stamped('init') }),
    ],
    [
      'credit for messages it was never sent',
      ({ worker }) => worker.loader.fromHost('data', { frame: 'credit', messages: 1 }),
    ],
  ])('faults the session: %s', async (text, breach) => {
    const world = await start();
    // The host receives nothing, so it can't return credit or answer in a way that would hide the
    // breach.
    world.hostSide.data.held = world.hostSide.control.held = true;
    breach(world);
    await world.network.settle();
    // Compares the first fault alone, as a breach repeated in a loop may cause more.
    expect(world.worker.faults[0]).toContain(text);
  });

  test('takes nothing before the bind with its own grant, and nothing before the init', () => {
    const network = new TestNetwork();
    const { loader, faults } = new TestWorker(network, network.lanes()[0], SMALL_GRANTS);
    const bind = { frame: 'lane-bind', lane: 'data', sessionId: SESSION.sessionId };
    // One more than the agreed grant, so this bind is refused, and the correct one after it is
    // accepted.
    loader.fromHost('data', { ...bind, grant: SMALL_GRANTS.toHost + 1 });
    loader.fromHost('data', { ...bind, grant: SMALL_GRANTS.toHost });
    // Bound by now, but a message other than the init comes first and is the second fault.
    loader.fromHost('data', { frame: 'wire', message: stamped('ready', { requestId: 'r' }) });
    loader.close();
    // After the close even an invalid frame is ignored, so the list below has no third entry.
    loader.fromHost('data', null);
    expect(faults).toEqual([
      'the workbench did not bind its data lane to this session first',
      'the first Worker message must be its init',
    ]);
  });
});
