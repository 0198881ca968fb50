/*
 * Runs a plugin's main session end to end in memory: a test worker and a test window talk through
 * the real router, authority and broker, on a test clock. The start function wires both hops and
 * returns the ends, a shared log and the helpers act and ask. A bound method reaches the test's
 * operation through the data plane, while an unbound one can travel on to the window as a broker
 * call. Both helpers settle the network before anything is read, so expectations see finished
 * traffic. Tests change the authority in mid-session by flipping log.current or calling deny,
 * which the host reads back through callbacks.
 */
import { describe, expect, test, vi } from 'vitest';
import {
  type PluginCapability,
  pluginCapabilityCandidates,
  pluginWorkerCapabilitiesFor,
} from '#contracts/plugin-api/packages/capabilities.ts';
import type { PluginLaneGrants } from '#contracts/plugin-api/workers/lanes/grants.ts';
import {
  PLUGIN_WORKER_BROKER_METHODS,
  PLUGIN_WORKER_METHOD_POLICY,
} from '#contracts/plugin-api/workers/methods/table.ts';
import { PLUGIN_RUNTIME_PROFILES } from '#contracts/plugin-api/workers/runtime-profiles.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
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
} from '#core/shared/plugin-api/lanes/testing.ts';
import { REF } from '#contracts/plugin-api/workers/testing/sample-calls.ts';
import { seededRandom } from '#core/shared/testing/random-steps.ts';
import { endObservationTurn } from '../../../platform/paths/observations.ts';
import { WindowWorkspaceContexts } from '../../../workspace/contexts.ts';
import type { ContainerRuntimeSubject } from '../../packages/admission/verdicts/runtime-verdict.ts';
import { PluginRuntimeGovernor } from '../containers/supervisor/runtime-budget.ts';
import { capturePluginContainerAuthority } from './container-authority.ts';
import type { PluginDataPlaneSession, PluginHostOperation } from './contract.ts';
import { PluginDataPlane } from './data-plane.ts';
import { PluginMainSessionRouter } from './router.ts';

/**
 * One of the three methods that the default isBound gives to the operation, so a call to it is
 * answered in the host and doesn't appear at the window.
 */
const HOST_BOUND = 'storage.getDataRoot';
/**
 * Expected in two situations: a payload that is too large for the window's lane, and background
 * calls that have used up their budget.
 */
const EXHAUSTED = 'plugin_lane_queue_exhausted';
/**
 * 8 * 2 ** 20 is 8,388,608 for each direction, enough for the worker's hop to carry texts of
 * 200,000 or 400,000 characters.
 */
const LARGE_GRANTS = { toHost: 8 * 2 ** 20, toWorker: 8 * 2 ** 20 };

/** A worker behind its loader, the host's router with its authority and broker, and a window's lane end. */
async function start(
  operation: PluginHostOperation = () => undefined,
  grants: PluginLaneGrants = SMALL_GRANTS,
  capabilities: readonly PluginCapability[] = ['files', 'files-private'],
  isBound = (method: string): boolean => method === HOST_BOUND || method === 'http.cancel' || method === 'fs.stat',
) {
  const [clock, network, dataPlane] = [createTestClock(), new TestNetwork(), new PluginDataPlane(() => {})];
  // The authority compares this object by identity with what contexts.sender() returns, so the
  // same reference has to be used throughout.
  const page = { id: 1 } as Page;
  const contexts = new WindowWorkspaceContexts({ initialFolder: () => '/project', projectKey: String });
  // Shared with the callbacks below: tests set current to false to fence the session, and read the
  // other fields as a record of what the host reported.
  const log = {
    current: true,
    failures: [] as string[],
    fences: [] as unknown[],
    delivered: [] as unknown[],
    released: [] as unknown[],
  };
  let denied: readonly string[] = [];
  /** Ends the turn as the consent journal does. */
  const deny = (...names: readonly string[]): void => {
    // Replaces the earlier list instead of adding to it, so deny() without names lifts every
    // denial.
    denied = names;
    endObservationTurn();
  };
  // Filled in by the initialized hook. The return statement copies the reference, so the hook must
  // have run by then, which is why INIT is sent and settled first.
  let session!: PluginDataPlaneSession;
  dataPlane.join((opened) => ({
    initialized: () => void (session = opened),
    // Null means that this family doesn't serve the method. With the defaults, problems.all gets
    // null here and turns up at the window instead.
    bind: (method) => (isBound(method) ? operation : null),
    onDeliveredResult: (value) => log.delivered.push(value),
    onUndeliveredResult: (value) => log.released.push(value),
    // Gives a RangeError a code that the plugin may see. Any other error gets null, and the plugin
    // is then told plugin_broker_failed.
    failureCode: (error) => (error instanceof RangeError ? 'root_closed' : null),
  }));
  const subject = {
    manifest: { capabilities },
    product: false,
    installationId: 'installation',
    // Gives the reason 'disabled' only when log.current is false. A sender other than the page
    // also makes the subject stale, but without a reason.
    isCurrent(observer?: (reason: string) => void) {
      if (!log.current) observer?.('disabled');
      return log.current && contexts.sender() === page;
    },
  } as unknown as ContainerRuntimeSubject;
  const { createBroker } = capturePluginContainerAuthority(page, 'bearer', 'sample', subject, {
    clock,
    dataPlane,
    captureProject: () => contexts.capture(page),
    windowOwnerId: () => 'window',
    resolveIssuedPrincipal: () => 'sample',
    // Reads the denied list anew at each question, so a denial also applies to a session that is
    // already running.
    allowsDeclared: (_pluginId, capability) => !denied.includes(capability),
    readPackageBytes: () => Promise.resolve(null),
    // Keeps the reasons of one call together as one array, so that the length of fences is the
    // number of times the session was fenced.
    onFenced: (...reasons) => log.fences.push(reasons),
    reportFailure() {},
  });
  // Two separate pairs make the two hops. The router holds container and window, the worker gets
  // the loader's side and the consumer the window's side.
  const [[container, loaderSide], [window, windowSide]] = [network.lanes(), network.lanes()];
  const router = new PluginMainSessionRouter({
    ...SESSION,
    clock,
    container,
    window,
    reservation: { grants, projectionGrants: SMALL_GRANTS },
    runtimeBudget: new PluginRuntimeGovernor(PLUGIN_RUNTIME_PROFILES.compact),
    createBroker,
    fail: (code, text) => log.failures.push(`${code}: ${text}`),
    terminate() {},
  });
  router.start();
  const worker = new TestWorker(network, loaderSide, grants);
  const consumer = new TestConsumer(windowSide, SMALL_GRANTS, clock);
  consumer.lanes.send(INIT);
  await network.settle();
  // Takes the start-up messages out of the worker's record, and the next line empties the
  // window's, so that tests count nothing but their own traffic.
  const started = worker.heard.splice(0);
  consumer.heard.length = 0;
  const act = async (step: () => unknown): Promise<void> => {
    // The result isn't awaited. A step may therefore start something that stays pending, and act
    // still returns once the network is quiet.
    step();
    await network.settle();
  };
  /** The worker's call and the answer that it has after all frames have arrived. */
  const ask = async (...call: Parameters<TestWorker['call']>) => {
    await act(() => worker.call(...call));
    // Searches from the end because a request id may occur more than once. The result is undefined
    // while the operation is still pending.
    return worker.heard.findLast(({ requestId }) => requestId === call[0]);
  };
  return { clock, network, router, worker, consumer, loaderSide, windowSide, log, started, act, ask, deny, session };
}

test.each([1, 2, 3, 4, 5, 6, 7, 8])(
  'random traffic over both hops leaves no fault and no slot (seed %i)',
  async (seed) => {
    let produced = 0;
    // The counter goes up before the remainder is taken: values 1 and 2 carry one x, value 3
    // carries 200,000. The leading number keeps all values distinct, which the count of settled
    // values below relies on.
    const operation = (): string => `${(produced += 1)} ${'x'.repeat(produced % 3 ? 1 : 200_000)}`;
    // Odd seeds run with small grants and even seeds with large ones, so both sizes meet the same
    // kinds of traffic.
    const world = await start(operation, seed % 2 ? SMALL_GRANTS : LARGE_GRANTS);
    const { router, consumer, worker, log, clock } = world;
    await runRandomTraffic(seededRandom(seed), world, { methods: [HOST_BOUND, 'problems.all'], viewEvents: false });
    expect([...log.failures, ...consumer.faults, ...worker.faults]).toEqual([]);
    expect([...consumer.calls, ...worker.calls]).toEqual([]);
    expect([router.reservedSlots, consumer.lanes.reservedSlots, worker.loader.reservedSlots, router.active]).toEqual([
      0, 0, 0, 0,
    ]);
    // Guards against a run that passes because hardly any call reached the operation.
    expect(produced).toBeGreaterThan(5);
    // Each produced value must be either delivered or released, exactly once. A lost value lowers
    // the sum, and a value settled twice makes the sum larger than the set.
    expect([log.delivered.length + log.released.length, new Set([...log.delivered, ...log.released]).size]).toEqual([
      produced,
      produced,
    ]);
    // Both ends are closed before the timers are counted, since a live session may still hold
    // some.
    consumer.lanes.close();
    await router.close();
    expect(clock.pendingTimers).toBe(0);
  },
);

test('a family that fails outside of a call is reported for its window, and the next still hears', () => {
  const reported = vi.fn();
  const heard = vi.fn();
  const dataPlane = new PluginDataPlane(reported);
  const failure = new Error('lost');
  const fail = (): never => {
    throw failure;
  };
  // The failing family joins first. If its error stopped the round, the second would hear nothing
  // and the last expectation would fail.
  for (const onDeliveredResult of [fail, heard]) dataPlane.join(() => ({ onDeliveredResult }));
  dataPlane.open({ ownerId: 'window:1' } as PluginDataPlaneSession).onDeliveredResult('value');
  expect([reported.mock.calls, heard.mock.calls]).toEqual([[['window:1', failure]], [['value']]]);
});

test.each(['host', 'window'])('what the %s serves needs every capability of its row', async (side) => {
  const capabilities = pluginWorkerCapabilitiesFor('standard');
  const operation = vi.fn();
  // For 'host' every method is bound and for 'window' none is, so the same table is checked on
  // both routes. The operation must not run in either case.
  const world = await start(operation, LARGE_GRANTS, capabilities, () => side === 'host');
  const wrong: string[] = [];
  let tried = 0;
  for (const method of PLUGIN_WORKER_BROKER_METHODS) {
    const { capability, also = [], tiers } = PLUGIN_WORKER_METHOD_POLICY[method]!;
    if (!tiers.includes('standard')) continue;
    // A row without a main capability may still list others in also. Each needed one is taken away
    // in its own round while the rest stay granted.
    for (const needed of capability === null ? also : [capability, ...also]) {
      // More than one declared capability may satisfy a need, so all candidates are denied
      // together; leaving one would let the call through.
      const denied = pluginCapabilityCandidates(capabilities, needed);
      world.deny(...denied);
      const answer = await world.ask(`w:${(tried += 1)}`, method);
      const refusals = denied.map((name) => t('ipcErrors.capabilityDenied', { plugin: 'sample', capability: name }));
      // Without candidates the list of refusals is empty, so a need that the declared capabilities
      // don't cover is recorded as wrong too.
      if (!refusals.includes(String(answer?.['error']))) wrong.push(`${method} without ${needed}`);
    }
  }
  expect([wrong, operation.mock.calls, world.consumer.heard]).toEqual([[], [], []]);
  // Keeps the test from passing on an empty table or on rows that were all skipped.
  expect(tried).toBeGreaterThan(100);
});

describe('the router', () => {
  test('keeps from the window’s methods and events what the person has denied, from that moment', async () => {
    const { ask, act, deny, consumer, worker, router, log } = await start();
    const event = { protocol: 3, type: 'editor-active', path: '/project/a.txt', language: null, cursor: null };
    // Counts by type over the whole record, so the numbers below are running totals: a 1 that
    // stays 1 means that nothing new arrived.
    const heard = (side: typeof worker | typeof consumer, type: string) =>
      side.heard.filter((one) => one.type === type).length;
    await ask('w:1', 'problems.all', []);
    await act(() => consumer.lanes.send(event));
    expect([heard(consumer, 'broker-call'), heard(worker, 'editor-active')]).toEqual([1, 1]);

    deny('files');
    // The host refuses this call itself. The window's count of broker calls is still 1 afterwards.
    expect(await ask('w:2', 'problems.all', [])).toMatchObject({ ok: false, error: expect.stringContaining('files') });
    // More than the window's lane holds: a withheld event gives its credit back.
    for (let count = 0; count < 3000; count++) await act(() => consumer.lanes.send(event));
    expect([heard(consumer, 'broker-call'), heard(worker, 'editor-active')]).toEqual([1, 1]);

    // Lifts the denial. The next event raises the worker's total from 1 to 2, so the withheld ones
    // were dropped and not kept for later.
    deny();
    await act(() => consumer.lanes.send(event));
    expect([heard(worker, 'editor-active'), log.failures, router.active]).toEqual([2, [], 0]);
  });

  test('names an invocation to the window only if the window knows it, while it lasts', async () => {
    const { ask, act, consumer, session } = await start();
    const invoke = (requestId: string) =>
      wire('invoke-service', { requestId, name: 'sample.words', version: 1, operation: 'define', args: [] });
    await act(() => session.post(invoke('plain')));
    // The inWindow flag marks an invocation that the window knows about. Without it the window
    // must not be given an id that means nothing to it.
    await act(() => session.post(invoke('scoped'), { inWindow: true }));
    for (const id of ['plain', 'scoped', 'forged']) await ask(`w:${id}`, 'problems.all', [], id);
    // Ends the invocation in the host, after which the same id is treated like any unknown one.
    await act(() => session.retire('invoke-service', 'plain'));
    await ask('w:late', 'problems.all', [], 'plain');
    const calls = consumer.heard.filter(({ type }) => type === 'broker-call');
    // In order of the calls: plain is live but unknown to the window, so its id is held back;
    // scoped is passed on; forged and the retired plain aren't live in the host and go through as
    // they came.
    expect(calls.map(({ invocationId }) => invocationId)).toEqual([undefined, 'scoped', 'forged', 'plain']);

    consumer.heard.length = 0;
    await act(() => consumer.lanes.send(command('h:1')));
    await act(() => consumer.lanes.send(wire('ready', { requestId: 'h:2' })));
    for (const id of ['h:1', 'h:2']) await ask(`w:in-${id}`, 'problems.all', [], id);
    const answered = consumer.heard.filter(({ type }) => type === 'broker-call');
    // The window's own command h:1 is named to it, but h:2 belongs to a ready request and is left
    // out.
    expect(answered.map(({ invocationId }) => invocationId)).toEqual(['h:1', undefined]);
  });

  test('tells an activated worker its budget, within what its grant carries', async () => {
    const { started } = await start();
    expect(started).toMatchObject([{ type: 'init' }, { type: 'runtime-budget', backgroundSlots: 4, observerSlots: 2 }]);
  });

  test("passes deactivation and compute orders through, and answers the window's heartbeat", async () => {
    const { consumer, worker, act, clock, network } = await start();
    // Ten steps of 5000 ms make 50 seconds. The network settles after each step so that a
    // heartbeat can be answered before the clock moves on; one long jump would leave no time for
    // that.
    for (let tick = 0; tick < 10; tick += 1) await clock.advance(5000).then(() => network.settle());
    await act(() => consumer.lanes.sendFrame({ frame: 'compute-start', name: 'sum' }));
    await act(() => consumer.lanes.send(wire('deactivate', { requestId: 'd' })));
    await act(() =>
      worker.post('control', wire('lifecycle-ack', { requestId: 'd', stage: 'deactivate', outcome: 'ok' })),
    );
    expect([consumer.reports, consumer.frames]).toEqual([[], [{ frame: 'compute-ready', name: 'sum' }]]);
    // The worker's acknowledgement of the deactivate stage reaches the window as a deactivated
    // message with the same request id.
    expect(consumer.heard).toEqual([wire('deactivated', { requestId: 'd' })]);
  });

  test("what the window's lane can't carry fails alone", async () => {
    const { consumer, worker, act, ask, log, router } = await start(undefined, LARGE_GRANTS);
    // 400,000 characters pass the worker's hop with its large grants but exceed what the window's
    // small ones allow.
    const huge = 'x'.repeat(400_000);
    await act(() => consumer.call(command('c')));
    // The oversized result is replaced by a failed one, so the window's command still ends. The
    // call after it tests the other case, arguments that are too large.
    await act(() => worker.answer('c', huge));
    expect(consumer.heard).toEqual([wire('command-result', { requestId: 'c', ok: false, error: EXHAUSTED })]);
    expect(await ask('big', 'ui.pick', [huge])).toMatchObject({ ok: false, error: EXHAUSTED });
    // An oversized message must neither end the session nor keep a slot reserved.
    expect([log.failures, router.reservedSlots]).toEqual([[], 0]);
  });

  test.each([
    [wire('activated', { extra: 1 }), 'invalid Worker client message (activated)'],
    [wire('secret text'), 'invalid Worker client message (unknown-kind)'],
    [wire('broker-call', { requestId: 'a', method: 'fs.stat', args: 1 }), 'client message (broker-call:fs.stat)'],
    [
      wire('broker-call', { requestId: 'a', method: 'scope.detach.open', args: ['child'] }),
      'invocation_detach_not_available',
    ],
  ])('ends the session of a worker that sends %j', async (message, text) => {
    const { worker, act, log } = await start();
    await act(() => worker.send(message));
    // Comparing with a list of one also checks that the session is failed once and not again while
    // it closes.
    expect(log.failures).toEqual([expect.stringMatching(/^plugin_container_frame_refused/)]);
    expect(log.failures[0]).toContain(text);
  });

  test('a fenced session may still be deactivated; anything else ends it, without blame', async () => {
    const { consumer, worker, act, log } = await start();
    // Nothing tells the host of this change; it finds out when it next asks the subject whether it
    // is current.
    log.current = false;
    await act(() => consumer.lanes.send(wire('deactivate', { requestId: 'd' })));
    await act(() => consumer.call(command('c')));
    // The fence comes before the deactivation, and the command sent after them doesn't reach the
    // worker.
    expect(worker.heard.map(({ type }) => type)).toEqual(['lifecycle-fence', 'lifecycle-deactivate']);
    expect(log.failures).toEqual([
      expect.stringMatching(/^plugin_container_unavailable.*invocation_generation_fenced/),
    ]);
    // One fencing with both reasons, although two messages arrived after the change. The
    // 'disabled' comes from the subject's observer.
    expect(log.fences).toEqual([['package-changed', 'disabled']]);
  });
});

describe('the broker', () => {
  test.each<[string, PluginHostOperation, object]>([
    ['nothing', () => undefined, { ok: true, value: null }],
    ['no worker value', () => new Map(), { error: 'plugin_broker_failed' }],
    ['a private text', () => Promise.reject(new Error('/home/secret')), { error: 'plugin_broker_failed' }],
    ["a family's error", () => Promise.reject(new RangeError('/home/secret')), { error: 'root_closed' }],
    ['a question outside a command', (actor) => actor.assertForeground(), { error: 'plugin_broker_failed' }],
  ])('answers an operation that gives %s', async (_name, operation, answer) => {
    const { ask, consumer } = await start(operation);
    // An undefined result becomes null, and an error without a code becomes plugin_broker_failed,
    // so the path in its message doesn't stand in the answer's error.
    expect(await ask('a', HOST_BOUND)).toMatchObject(answer);
    expect(consumer.heard).toEqual([]);
  });

  test('runs nothing without the capability, the arguments or a live invocation, and nothing twice', async () => {
    let runs = 0;
    const { ask, log } = await start(() => void (runs += 1));
    // The method is bound, but the default capabilities are just the two for files, so the refusal
    // comes before the operation.
    expect(await ask('a', 'http.cancel', ['request'])).toMatchObject({ error: 'plugin_broker_refused' });
    expect(await ask('b', 'fs.stat', [7])).toMatchObject({ error: 'plugin_broker_refused' });
    expect(await ask('c', HOST_BOUND, [], 'forged')).toMatchObject({ error: 'plugin_broker_failed' });
    // The id 'a' was used by the refused call above. Even a refused call uses up its id, and a
    // second use ends the session.
    await ask('a', HOST_BOUND);
    expect([runs, log.failures]).toEqual([0, [expect.stringContaining('reused a MAIN broker request id')]]);
  });

  test('keeps calls inside a command going when the background has used up its minute', async () => {
    const { ask, act, consumer, clock } = await start(() => 'a root');
    // These calls name no invocation, so they count as background work. Their answers aren't
    // checked; they just have to use up the budget.
    for (let count = 0; count < 1000; count += 1) await ask(`r${count}`, HOST_BOUND);
    await act(() => consumer.call(command('c')));
    expect(await ask('over', HOST_BOUND)).toMatchObject({ error: EXHAUSTED });
    // Naming the running command charges the call elsewhere, so it succeeds right after a
    // background call was refused.
    expect(await ask('asked', HOST_BOUND, [], 'c')).toMatchObject({ ok: true });
    consumer.lanes.retire('invoke-command', 'c');
    await clock.advance(1000);
    // Neither the end of the command nor one second on the clock gives the background its budget
    // back.
    expect(await ask('still', HOST_BOUND)).toMatchObject({ error: EXHAUSTED });
  });

  test('a loop over a large text reads it to the end, and leaves the minute to other calls', async () => {
    const operation = (): string => 'a piece';
    const { ask } = await start(operation, SMALL_GRANTS, ['files'], () => true);
    // In the test above, 1000 background calls were enough to exhaust the budget. Here 2100 reads
    // succeed and another method still does, so these reads aren't charged like other calls.
    for (let count = 0; count < 2100; count += 1) {
      expect(await ask(`r${count}`, 'resource.readStream', [REF])).toMatchObject({ ok: true });
    }
    expect(await ask('other', 'workspace.roots')).toMatchObject({ ok: true });
  });

  test('a call that outlives its command is answered as cancelled, and its value is released', async () => {
    const work = Promise.withResolvers<string>();
    const { ask, act, consumer, worker, router, log } = await start(() => work.promise);
    await act(() => consumer.call(command('c')));
    // The operation is still waiting, so there is no answer yet and the result of ask is of no use
    // here.
    await ask('read', HOST_BOUND, [], 'c');
    await act(() => worker.answer('c'));
    expect(worker.heard.at(-1)).toMatchObject({ requestId: 'read', ok: false, code: 'plugin_broker_cancelled' });
    // The value comes after the call was answered as cancelled. It must go to the release hook, or
    // whatever it refers to would stay held.
    await act(() => work.resolve('a ref'));
    expect([log.released, log.delivered, router.reservedSlots]).toEqual([['a ref'], [], 0]);
  });

  test('a call whose capability is denied while it runs stops there, and its value is released', async () => {
    const [asked, work] = [Promise.withResolvers<void>(), Promise.withResolvers<string>()];
    let stopped = false;
    // Two promises hold the operation at two points: the first until the denial is in place, the
    // second until its value is due.
    const { ask, act, deny, worker, log } = await start(async (actor) => {
      await asked.promise;
      try {
        actor.assertCurrent();
      } catch {
        // The refusal is swallowed on purpose and a value is returned all the same, which shows
        // that the broker withholds it without the operation's help.
        stopped = true;
      }
      return await work.promise;
    });
    await ask('read', HOST_BOUND);
    deny('files', 'files-private');
    await act(() => asked.resolve());
    await act(() => work.resolve('private'));
    expect([stopped, worker.heard, log.released]).toMatchObject([
      true,
      [{ ok: false, error: expect.stringContaining('files') }],
      ['private'],
    ]);
  });

  test('a value that is produced after a fence never reaches the plugin', async () => {
    const work = Promise.withResolvers<string>();
    const { ask, act, worker, log } = await start(() => work.promise);
    await ask('read', HOST_BOUND);
    log.current = false;
    await act(() => work.resolve('private'));
    // The worker hears a single failed answer, and the value goes to the release hook.
    expect([worker.heard, log.released]).toMatchObject([[{ ok: false }], ['private']]);
  });

  test('the time in a dialog is not the command’s, and the time after it is', async () => {
    const { ask, act, consumer, clock } = await start(() => 'a root');
    await act(() => consumer.call(wire('invoke-command', { requestId: 'c', command: 'go', deadlineMs: 1000 })));
    await ask('question', 'ui.confirm', ['Sure?'], 'c');
    // Twice the command's deadline of 1000 ms passes, but with the dialog open, so none of it is
    // charged.
    await clock.advance(2000);
    await act(() => consumer.answer('question', true));
    expect(await ask('early', HOST_BOUND, [], 'c')).toMatchObject({ ok: true });
    // The command's own time now adds up to its 1000 ms, which ends it: early succeeded and late
    // fails.
    await clock.advance(1000);
    expect(await ask('late', HOST_BOUND, [], 'c')).toMatchObject({ ok: false });
  });

  test('a command pays for one permission', async () => {
    const { ask, act, consumer } = await start((actor) => actor.consumePermission());
    await act(() => consumer.call(command('c')));
    expect(await ask('first', HOST_BOUND, [], 'c')).toMatchObject({ ok: true });
    // The operation asks for a permission in both calls. The first uses up the one that the
    // command has, and later calls inside it don't get another.
    expect(await ask('second', HOST_BOUND, [], 'c')).toMatchObject({ error: 'action_context_consumed' });
  });
});

describe('detaching', () => {
  // Opens a detached child from inside a command and lets the window confirm it. The slot is built
  // from the clock at the moment of the answer, so its deadline is relative to that.
  async function askToDetach(slot: (now: number) => object) {
    const world = await start();
    await world.act(() => world.consumer.call(command('c')));
    await world.ask('open', 'scope.detach.open', ['child'], 'c');
    await world.act(() => world.consumer.answer('open', slot(world.clock.now())));
    return world;
  }

  test("a child that the window confirmed outlives its command, until it's closed", async () => {
    const { ask, act, worker } = await askToDetach((now) => ({ id: 'child', deadlineAt: now + 1000 }));
    await act(() => worker.answer('c'));
    // The command has been answered by now, so the call can only rest on the child's own id.
    expect(await ask('during', 'fs.stat', ['/a'], 'child')).toMatchObject({ ok: true });
    await ask('close', 'scope.detach.close', [], 'child');
    expect(await ask('after', 'fs.stat', ['/a'], 'child')).toMatchObject({ ok: false });
  });

  // The first slot names another child than the one asked for. The second has the right id, but
  // its deadline lies 16 * 60,000 = 960,000 ms ahead, which is too far.
  test.each([
    (now: number) => ({ id: 'another', deadlineAt: now + 1000 }),
    (now: number) => ({ id: 'child', deadlineAt: now + 16 * 60_000 }),
  ])('a confirmation that does not fit is refused: %#', async (slot) => {
    expect((await askToDetach(slot)).log.failures).toEqual([expect.stringContaining('invocation_detach_refused')]);
  });

  test('a wish that crosses the cancel of its command fails, and the plugin lives', async () => {
    const { ask, act, consumer, log } = await start();
    await act(() => consumer.call(command('c')));
    await act(() => consumer.lanes.send(wire('cancel-command', { requestId: 'c' })));
    // The cancel arrives first, so the command's scope is closed when the wish comes. The worker
    // couldn't have known, so it gets an error and the session goes on.
    expect(await ask('open', 'scope.detach.open', ['child'], 'c')).toMatchObject({ error: 'invocation_scope_closed' });
    expect(log.failures).toEqual([]);
  });
});
