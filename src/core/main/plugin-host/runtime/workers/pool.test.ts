/*
 * Drives the utility pool through fake child processes and fake timers, so that replies, exits and
 * deadlines happen exactly when a test says so. Each test builds a pool that records the children
 * it spawns, lets one of them answer or exit, and checks the outcome together with whether the
 * child was killed. Captured programs are stand-alone objects whose retirement a test can switch
 * on midway.
 */
import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  PLUGIN_UTILITY_REPLY_CHANNEL as channel,
  type UtilityRequest,
} from '#contracts/plugin-api/utility/protocol.ts';
import type { UtilityPoolBounds } from './contract.ts';
import { createPluginUtilityProcessPool } from './pools.ts';

class Child extends EventEmitter {
  readonly pid = 7;
  readonly requests: UtilityRequest[] = [];
  isKilled = false;
  postMessage = (request: unknown) => void this.requests.push(request as UtilityRequest);
  kill = () => (this.isKilled = true);

  /**
   * Replies to the latest request. The change is spread last so that it can spoil any field, and
   * the byte array is returned so a test can see whether the pool wiped it.
   */
  answer(change: object = {}): Uint8Array {
    const bytes = Uint8Array.of(9);
    this.emit('message', { channel, id: this.requests.at(-1)!.id, ok: true, facts: {}, bytes, ...change });
    return bytes;
  }
}

const task = { operation: 'image.probe', bytes: new Uint8Array(1) };
/**
 * Moves no time but lets pending promises settle, which a captured program's asynchronous acquire
 * needs before its child exists.
 */
const turn = () => vi.advanceTimersByTimeAsync(0);

function poolOf(bounds: Partial<UtilityPoolBounds> = {}) {
  const children: Child[] = [];
  // push returns the new length, so subtracting 1 gives the index of the child just added.
  const spawn = () => children[children.push(new Child()) - 1]!;
  return {
    children,
    pool: createPluginUtilityProcessPool({
      script: 'worker',
      spawn,
      maxProcesses: 1,
      maxTasksPerProcess: 1,
      ...bounds,
    }),
  };
}

/**
 * Each call makes a distinct program, so two with the same entry can share a process only through
 * that entry. One launch serves all acquires, and closes counts how often it was let go.
 */
function programOf(entry: string) {
  const state = { isRetired: false, closes: 0 };
  const assertCurrent = () => {
    if (state.isRetired) throw new Error('retired');
  };
  const launch = { entry, assertCurrent, afterSpawn() {}, close: () => (state.closes += 1) };
  return { state, entry, operations: [task.operation], assertCurrent, acquire: async () => launch };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  { operation: 'pdf.open' },
  { deadlineMs: 0 },
  { options: { a: 'x'.repeat(257) } },
  { options: { a: Number.NaN } },
])('a task with %j starts nothing', async (change) => {
  const { pool, children } = poolOf();
  expect([await pool.run({ ...task, ...change }), children]).toMatchObject([{ code: 'utility_task_rejected' }, []]);
});

test('a missed deadline ends the process; the task behind it gets a new one and all its time', async () => {
  const { pool, children } = poolOf({ maxQueuedTasks: 1 });
  // The first task runs and the second fills the queue of 1, so a third is refused at once.
  const [first, second] = [pool.run(task), pool.run(task)];
  expect(await pool.run(task)).toMatchObject({ code: 'utility_capacity_exceeded' });
  // This is past one default deadline but short of two in a row. The second task survives only
  // because its time starts when it is sent, not when it is queued.
  await vi.advanceTimersByTimeAsync(19_999);
  expect([await first, children[0]!.isKilled]).toMatchObject([{ code: 'utility_task_deadline' }, true]);
  // An answer after the deadline reaches a process that was already ended, and its byte 9 is wiped
  // to 0.
  expect([...children[0]!.answer()]).toEqual([0]);
  children[1]!.answer();
  expect((await second).ok).toBe(true);
});

// A malformed reply costs the process its life. A well-formed failure does not, and a code that
// belongs to the pool is not passed on as the worker's own.
test.each([
  [{ ok: 'true' }, 'utility_reply_invalid'],
  [{ facts: { a: null } }, 'utility_reply_invalid'],
  [{ facts: { delays: [120_001] } }, 'utility_reply_invalid'],
  [{ facts: { other: [1] } }, 'utility_reply_invalid'],
  [{ ok: false, code: 'utility_pool_stopped' }, 'utility_task_failed'],
])('a reply with %j gives %s', async (change, code) => {
  const { pool, children } = poolOf();
  const outcome = pool.run(task);
  children[0]!.answer(change);
  expect([await outcome, children[0]!.isKilled]).toMatchObject([{ code }, code === 'utility_reply_invalid']);
});

test('a program that keeps exiting is given a pause; one that answers and is retired is not', async () => {
  const { pool, children } = poolOf({ retireAfterEachTask: true });
  for (let round = 0; round < 10; round++) {
    const outcome = pool.run(task);
    // Six answered rounds have their starts forgiven, while four exits do not. Those four bring on
    // the pause that refuses the next task, and 30 seconds later child 10, the eleventh, may
    // start.
    if (round < 6) children[round]!.answer();
    else children[round]!.emit('exit', 1);
    expect(await outcome).toMatchObject(round < 6 ? { ok: true } : { code: 'utility_process_lost' });
  }
  expect(await pool.run(task)).toMatchObject({ code: 'utility_process_unavailable' });
  await vi.advanceTimersByTimeAsync(30_000);
  const last = pool.run(task);
  pool.stop();
  expect([await last, children[10]!.isKilled]).toMatchObject([{ code: 'utility_pool_stopped' }, true]);
});

test("captures of one codec share a process, which gives way to another's when idle", async () => {
  const { pool, children } = poolOf();
  // Seven captures over six entries need six children, since both a's share one. Each new entry
  // displaces the idle process before it, leaving only the last alive.
  for (const entry of 'aabcdef') {
    const outcome = pool.runCaptured(programOf(entry), task);
    await turn();
    children.at(-1)!.answer();
    expect((await outcome).ok).toBe(true);
  }
  expect(children.map(({ isKilled }) => isKilled)).toEqual([true, true, true, true, true, false]);
});

test("a retired codec's answer is wiped and withheld, and its waiting task never sent", async () => {
  const { pool, children } = poolOf();
  const program = programOf('a');
  const outcomes = Promise.all([pool.runCaptured(program, task), pool.runCaptured(program, task)]);
  await turn();
  // Retired while the first task is in flight and the second is queued. The first loses its
  // finished answer, and the second is refused before being sent.
  program.state.isRetired = true;
  expect([...children[0]!.answer()]).toEqual([0]);
  expect(await outcomes).toMatchObject([
    { message: expect.stringMatching(/before publication$/) },
    { message: expect.stringMatching(/retired$/) },
  ]);
  children[0]!.emit('exit', 0);
  expect([children[0]!.requests.length, program.state.closes]).toEqual([1, 1]);
});
