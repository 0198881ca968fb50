/*
 * Runs the supervisor against fake processes, port channels and a test clock advanced by hand, and
 * checks how sessions open, end and give way. Each test builds its own world, opens sessions
 * through a helper that also plays the window, and then drives the container, the window or the
 * supervisor. Several compare what is left over with an empty state, so a leaked port, timer,
 * grant or published module shows up.
 */
import { describe, expect, test } from 'vitest';
import type { PluginContainerOpened } from '#contracts/plugin-api/workers/container-reports.ts';
import { PLUGIN_CONTAINER_CAPACITY, PLUGIN_CONTAINER_CODES as CODES } from '#contracts/plugin-api/workers/container.ts';
import type { Port } from '#contracts/shared/shell/index.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { createChannel } from '#shell/ports/host-port.ts';
import { pluginContainerBudgetProfile } from '../pages/budget-profile.ts';
import type { PluginContainerProcess } from '../pages/contract.ts';
import type { PluginContainerOpenRequest } from './contract.ts';
import { PluginContainerSupervisor } from './supervisor.ts';

const CLAIM = 'a'.repeat(32);
const WINDOW_PID = 50;
type Frame = Readonly<Record<string, unknown>>;

/**
 * A container process without a page. Tests talk as the loader through say and report a loss
 * through lose, both filled in when the supervisor attaches its listeners.
 */
class TestProcess implements PluginContainerProcess {
  readonly ready: Promise<number>;
  readonly frames: Frame[] = [];
  lanes: readonly Port[] = [];
  modules = 0;
  memoryMiB: number | null = 20;
  killed = false;
  say: (message: unknown) => void = () => {};
  lose: (reason: string) => void = () => {};
  readonly #stop = Promise.withResolvers<void>();
  readonly stopped = this.#stop.promise;
  readonly pid: number | null;

  constructor(pid: number | null) {
    this.pid = pid;
    const lost = this.stopped.then(() => Promise.reject(new Error('the container is gone')));
    // With a null pid the process doesn't become ready: the promise stays open until the kill and
    // then rejects.
    this.ready = pid === null ? lost : Promise.resolve(pid);
    // With a pid nobody listens to this promise, and the kill would raise an unhandled rejection.
    lost.catch(() => undefined);
  }

  post(message: unknown, ports: readonly Port[] = []): void {
    const { type, sessionId } = message as Frame;
    this.frames.push(message as Frame);
    if (type !== 'session-open') return;
    // The ends from the latest open, data lane first, so that tests can close or misuse them.
    this.lanes = ports;
    queueMicrotask(() => this.say({ type: 'session-opened', sessionId }));
  }

  onMessage = (listener: (message: unknown) => void): void => void (this.say = listener);
  onGone = (listener: (reason: string) => void): void => void (this.lose = listener);
  ping = (): undefined => undefined;
  facts = () => ({ partition: 'partition', sandboxed: true });

  kill(): void {
    this.killed = true;
    this.#stop.resolve();
  }

  publishSession(): () => void {
    // Up by one here and down again when the module is withdrawn, so a rest above zero is a leak.
    this.modules += 1;
    return () => void (this.modules -= 1);
  }
}

function start() {
  const clock = createTestClock();
  const processes: TestProcess[] = [];
  const openPorts = new Set<Port>();
  const endings: string[] = [];
  // Switches a test can turn while it runs: the pid of the next process, whether the window says
  // it is idle, and whether it closes right after saying so.
  const next = { pid: (): number | null => 100 + processes.length, idle: true, leaves: false };
  const supervisor = new PluginContainerSupervisor({
    clock,
    profile: pluginContainerBudgetProfile('linux'),
    // The pid is worked out before the push, so the first process gets 100 and the second 101.
    spawn: () => processes[processes.push(new TestProcess(next.pid())) - 1]!,
    channel() {
      const [near, far] = createChannel();
      const close = near.close.bind(near);
      // A closed port leaves the set, so its size is the number of near ends still open.
      near.close = () => (openPorts.delete(near), close());
      openPorts.add(near);
      return [near, far];
    },
    // A process without a memory figure gets no row, which is how a missing reading is played. The
    // default of 20 MiB is reported as 20480 KiB.
    metrics: () =>
      processes.flatMap(({ pid, memoryMiB }) =>
        pid && memoryMiB ? [{ pid, workingSetKiB: memoryMiB * 1024, cpuSeconds: 0, createdAt: 0 }] : [],
      ),
    partitionToken: () => 'token',
    randomId: () => crypto.randomUUID(),
    hostPids: () => [1],
  });
  supervisor.onEnded(({ plugins, reason }) => endings.push(`${plugins.join()}: ${reason}`));
  const workbenchOf = (id: number) => ({ id, pid: () => WINDOW_PID, isDestroyed: () => false, deliver() {} });
  const placementOf = (packageKey: string) => ({ product: false, packageKey, isCurrent: () => true });

  async function open(pluginId: string, changes: Partial<PluginContainerOpenRequest> = {}, windowId = 1) {
    const told: Frame[] = [];
    let ports: readonly Port[] = [];
    const broker = { active: 0, livenessDeadlineAt: null, dispose() {} };
    const answer = await supervisor.open({
      workbench: { ...workbenchOf(windowId), deliver: (_delivery, given) => (ports = given) },
      pluginId,
      claim: CLAIM,
      placement: placementOf(pluginId),
      features: { ids: [], readSource: () => null },
      createBroker: () => broker as never,
      readSource: () => Promise.resolve('export const a = 1;'),
      readComputeSource: (name) => Promise.resolve(name === 'sum' ? 'export {};' : null),
      ...changes,
    });
    // The first two ports are the lanes. A refused open delivers none, and then this is undefined.
    const control = ports[2];
    control?.onMessage((message) => {
      told.push(message as Frame);
      const { type, ...challenge } = message as Frame;
      // Plays the window: it confirms the reason by closing, and sends a challenge back with the
      // same ids as its answer.
      control.post(type === 'gone' ? { type: 'close' } : { ...challenge, type: 'idle-ack', idle: next.idle });
      if (type !== 'gone' && next.leaves) control.post({ type: 'close' });
    });
    control?.start();
    const opened = answer as PluginContainerOpened;
    const report = (holds: unknown[]): boolean =>
      supervisor.reportHolds(windowId, pluginId, opened.sessionId, CLAIM, holds);
    return { ...opened, answer, told, ports, report, process: processes.at(-1)! };
  }

  // Lets pending promises and port messages run through a few real timer turns while the test
  // clock stands still.
  const settle = async (): Promise<void> => {
    for (let turn = 0; turn < 5; turn += 1) await new Promise((resolve) => setTimeout(resolve));
  };
  // A process counts as left over while it isn't killed or still has a published module.
  const left = () => ({
    usage: supervisor.usage(),
    bytes: supervisor.grantedBytes,
    timers: clock.pendingTimers,
    ports: openPorts.size,
    processes: processes.filter(({ killed, modules }) => !killed || modules > 0).length,
  });
  return { clock, supervisor, processes, endings, next, open, settle, left, workbenchOf, placementOf };
}

const NOTHING = { usage: { mainWorkers: 0, unsignedContainers: 0 }, bytes: 0, timers: 0, ports: 0, processes: 0 };
type World = ReturnType<typeof start>;
type Opened = Awaited<ReturnType<World['open']>>;

describe('a session', () => {
  // The reason, the act that ends the session, and what the window is then told. Null stands for
  // the cases in which the window ended it itself and needs no reason.
  test.each<[string, (session: Opened, world: World) => unknown, object | null]>([
    ['its last session ended', ({ ports }) => ports[2]?.post({ type: 'close' }), null],
    ['its last session ended', ({ ports }) => ports[0]?.close(), null],
    [
      'oom',
      ({ process }) => (process.lanes[0]?.close(), process.lose('oom')),
      { error: 'The plugin container stopped: oom' },
    ],
    [
      'it closed its lanes',
      async ({ process }, { settle, clock }) => {
        process.lanes[0]?.close();
        // No better reason follows here, so the closed lane alone ends the session once the 2000
        // ms for it are over.
        await settle().then(() => clock.advance(2000));
      },
      { code: CODES.gone },
    ],
    ['the plugin container sent an invalid frame', ({ process }) => process.say({}), { code: CODES.gone }],
    [
      'the plugin container sent an invalid data lane frame',
      ({ process }) => process.lanes[0]?.post(7),
      { code: CODES.frameRefused },
    ],
    [
      `the loader ended the session (${CODES.frameRefused})`,
      ({ process, sessionId }) => process.say({ type: 'session-ended', sessionId, code: CODES.frameRefused }),
      { code: CODES.frameRefused },
    ],
    [
      'the plugin authority was revoked',
      (_, { supervisor }) => supervisor.closePlugin(1, 'a'),
      { code: CODES.revoked },
    ],
    ['the window closed', (_, { supervisor }) => supervisor.closeWorkbench(1), { code: CODES.gone }],
    ['the application closed', (_, { supervisor }) => supervisor.dispose(), { code: CODES.gone }],
  ])('leaves nothing behind when %s (%#)', async (reason, end, told) => {
    const world = start();
    const session = await world.open('a');
    await end(session, world);
    await world.settle();
    expect(world.endings).toEqual([`a: ${reason}`]);
    expect(session.told).toMatchObject(told ? [{ type: 'gone', ...told }] : []);
    expect(world.left()).toEqual(NOTHING);
  });

  test.each<[string, Partial<PluginContainerOpenRequest>, number?]>([
    [CODES.sourceRefused, { readSource: () => Promise.resolve('') }],
    [CODES.sourceRefused, { readSource: () => Promise.resolve('import "https://example.invalid/a.js";') }],
    [
      CODES.unavailable,
      { placement: { product: false, containment: 'product', packageKey: 'a', isCurrent: () => true } },
    ],
    [CODES.unavailable, { placement: { product: false, packageKey: 'a', isCurrent: () => false } }],
    [CODES.unavailable, { createBroker: () => JSON.parse('') as never }],
    [CODES.isolationUnproven, {}, WINDOW_PID],
    [CODES.isolationUnproven, {}, 1],
    [CODES.isolationUnproven, {}, 0],
  ])('is refused with %s, and leaves nothing behind (%#)', async (code, changes, pid = 100) => {
    // A row without a pid gets 100, which belongs to nobody else. The pids 50, 1 and 0 are
    // refused: the window's, the host's, and one that is no usable pid.
    const world = start();
    world.next.pid = () => pid;
    expect(await world.open('a', changes)).toMatchObject({ answer: { ok: false, code }, ports: [] });
    await world.settle();
    expect(world.left()).toEqual(NOTHING);
  });

  test('is refused when its container never starts', async () => {
    const world = start();
    world.next.pid = () => null;
    const opening = world.open('a');
    // The timer has to exist before the clock moves, hence the settling first.
    await world.settle().then(() => world.clock.advance(15_000));
    expect((await opening).answer).toMatchObject({ error: 'the plugin container did not start in time' });
    expect(world.left()).toEqual(NOTHING);
  });

  test('shares its container with no other package and no other window, and ends alone', async () => {
    const { open, supervisor, processes, endings } = start();
    const [first, again, other, elsewhere] = [
      await open('a'),
      await open('a'),
      await open('b'),
      await open('a', {}, 2),
    ];
    // Only the same package in the same window shares a process: the second open of a gets 100
    // again, while window 2 gets 102.
    expect([first, again, other, elsewhere].map(({ pid }) => pid)).toEqual([100, 100, 101, 102]);
    // Sent by the container of b about a session of a, so it must be ignored and all four sessions
    // stay.
    processes[1]?.say({ type: 'session-ended', sessionId: first.sessionId, code: 'closed' });
    expect(supervisor.usage().mainWorkers).toBe(4);
    supervisor.closePlugin(1, 'a');
    expect([processes.map(({ killed }) => killed), endings.length]).toEqual([[true, false, false], 1]);
  });

  test('gets the compute modules that it declared', async () => {
    const { open, settle } = start();
    const { process, sessionId } = await open('a');
    for (const name of ['sum', 'other'])
      process.say({ type: 'compute-request', sessionId, requestId: sessionId, name });
    await settle();
    // The first frame opened the session. The module for sum is 10 bytes long, and the unavailable
    // one is answered with an error.
    expect(process.frames.slice(1)).toMatchObject([
      { ok: true, length: 10 },
      { ok: false, error: 'compute worker artifact is unavailable: other' },
    ]);
  });
});

describe('admission', () => {
  test('at the limit only a container that its window confirms as idle gives way', async () => {
    const { open, next, endings } = start();
    const sessions: Opened[] = [];
    // Fills each slot with a session that has reported nothing, so none may give way yet.
    while (sessions.length < PLUGIN_CONTAINER_CAPACITY.unsignedContainers)
      sessions.push(await open(`p${sessions.length}`));
    expect((await open('late')).answer).toMatchObject({ code: CODES.capacityExceeded });
    // A repeated hold and an unknown one are refused. The empty list is accepted and makes p5 the
    // one candidate.
    expect([['view', 'view'], ['other'], []].map((holds) => sessions[5]?.report(holds))).toEqual([false, false, true]);
    // An empty report isn't enough: the window is asked, says it is busy, and the open fails.
    next.idle = false;
    expect((await open('late')).answer).toMatchObject({ code: CODES.capacityExceeded });
    next.idle = true;
    expect((await open('late')).answer.ok).toBe(true);
    // The window now closes right after its answer. The ending must still name the idle release,
    // not the close.
    next.leaves = true;
    sessions[6]?.report([]);
    expect((await open('later')).answer.ok).toBe(true);
    expect(endings).toEqual(['p5', 'p6'].map((plugin) => `${plugin}: it was idle and its slot was needed`));
  });

  test('a container above its memory budget, or without a reading, keeps new ones out', async () => {
    const { open, clock, settle } = start();
    const { process, report } = await open('eater');
    process.memoryMiB = null;
    const waiting = open('b');
    // The open waits for a reading until the 15000 ms are up, and then gives up.
    await settle().then(() => clock.advance(15_000));
    expect((await waiting).answer).toMatchObject({ error: expect.stringContaining('RSS is unavailable') });
    // Over the budget, but without a report the container doesn't count as idle and can't be
    // released.
    process.memoryMiB = 512;
    expect((await open('b')).answer).toMatchObject({ error: expect.stringContaining('no pressured domain is idle') });
    // Now it is idle, so it is killed to let b in.
    report([]);
    expect([(await open('b')).answer.ok, process.killed]).toEqual([true, true]);
  });

  test('a prewarmed container serves the next open, or goes with its authority', async () => {
    const { open, supervisor, workbenchOf, placementOf, endings } = start();
    let current = true;
    await supervisor.prewarm({ ...placementOf('b'), isCurrent: () => current }, workbenchOf(1));
    const warm = await supervisor.prewarm(placementOf('a'), workbenchOf(1));
    expect(warm).toMatchObject({ containerId: (await open('a')).containerId });
    // The authority is withdrawn before the close. No plugin ran in this container, so the ending
    // starts with an empty name.
    current = false;
    supervisor.closePlugin(1, 'b');
    expect(endings).toEqual([': the prewarmed package authority was revoked']);
  });

  test('empty containers start one by one, and only when no other is starting', async () => {
    const { next, open, supervisor, workbenchOf, placementOf, processes, settle } = start();
    // The first two processes don't become ready, and the third gets 102.
    next.pid = () => (processes.length < 2 ? null : 100 + processes.length);
    const wanted = open('a');
    await settle();
    const warm = ['b', 'c'].map((key) => supervisor.prewarm(placementOf(key), workbenchOf(1)));
    await settle();
    // Both prewarms wait behind the container that is still starting for a.
    expect(processes).toHaveLength(1);
    processes[0]?.lose('it crashed');
    expect((await wanted).answer).toMatchObject({ ok: false });
    await settle();
    expect(processes).toHaveLength(2);
    processes[1]?.lose('it crashed');
    // The first prewarm failed with the second process, and the other was then served by a third.
    expect(await Promise.all(warm)).toMatchObject([{ ok: false }, { ok: true }]);
  });
});
