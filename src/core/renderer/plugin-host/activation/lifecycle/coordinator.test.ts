/*
 * Checks the order in which the lifecycle scheduler starts units and barriers, and which turns it
 * refuses. Work queued by the helper records its name when it starts and then runs until the test
 * ends it, so each test decides how long a lane stays taken.
 */
import { expect, test } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import type { PluginActivationPriority, PluginLifecycleTurn } from '../contract.ts';
import { MAX_ACTIVATION_LANES } from '../limits.ts';
import { PluginLifecycleCoordinator } from './coordinator.ts';

function setUp() {
  const clock = createTestClock();
  const lifecycle = new PluginLifecycleCoordinator(clock);
  const began: string[] = [];
  function queue(
    name: string,
    priority?: PluginActivationPriority,
    preparation?: Promise<unknown>,
    accepted?: 'current',
  ) {
    const { promise, resolve: end } = Promise.withResolvers<void>();
    const task = (): Promise<void> => {
      began.push(name);
      // The work object exists by now, because the coordinator starts tasks from a microtask and
      // never inside enqueue.
      work.turn = lifecycle.captureTurn()!;
      return promise;
    };
    // Ending work before it has started is allowed: the task then finishes as soon as it begins.
    // The turn is usable only after the start.
    const work = {
      end,
      turn: {} as PluginLifecycleTurn,
      result: lifecycle.enqueue(task, priority, preparation, accepted),
    };
    return work;
  }
  return { lifecycle, began, queue, settle: () => clock.advance(0), later: clock.now() + 1000 };
}

test('one lane is kept for the foreground, and goes first to whom a person waits for', async () => {
  const { lifecycle, began, queue, settle } = setUp();
  for (let index = 0; index < MAX_ACTIVATION_LANES; index += 1) queue('background', 'background');
  await settle();
  // The last background unit stays queued although a lane is free. Emptying the list leaves only
  // later starts for the next check.
  expect(began.splice(0)).toHaveLength(MAX_ACTIVATION_LANES - 1);
  queue('unattended', 'foreground');
  const attended = queue('attended', 'background');
  // Attending also promotes the unit to foreground, so it passes the one queued before it.
  lifecycle.attend(attended.result);
  await settle();
  expect(began).toEqual(['attended']);
  attended.end();
  await settle();
  expect(began).toEqual(['attended', 'unattended']);
});

test('a barrier waits also for a unit without a lane, and its own units go ahead of the next barrier', async () => {
  const { lifecycle, began, queue, settle } = setUp();
  const preparation = Promise.withResolvers<void>();
  queue('prepared', 'foreground', preparation.promise).end();
  const unit = queue('unit', 'foreground');
  const barrier = queue('barrier');
  queue('next barrier').end();
  queue('behind', 'foreground');
  await settle();
  // The unit gives up its lane but is still active, which is enough to hold the barrier back while
  // the prepared unit runs.
  lifecycle.releaseActivation(unit.turn);
  preparation.resolve();
  await settle();
  expect(began.splice(0)).toEqual(['unit', 'prepared']);
  // Asking twice shares one pending grant, so the unit is queued only once for its lane.
  expect(lifecycle.resumeActivation(unit.turn)).toBe(lifecycle.resumeActivation(unit.turn));
  await settle();
  unit.end();
  await settle();
  // Published by the running barrier, it is placed before the next one, while the foreground unit
  // queued last has to wait behind both.
  queue('published', 'background', undefined, 'current').end();
  barrier.end();
  await settle();
  expect(began).toEqual(['barrier', 'published', 'next barrier', 'behind']);
});

test('readiness waits close no cycle, and nothing nests in a turn that has ended or was fenced', async () => {
  const { lifecycle, queue, settle, later } = setUp();
  const [first, second] = [queue('first', 'foreground'), queue('second', 'foreground')];
  await settle();
  const work = async (): Promise<void> => undefined;
  // This wait never settles, so it is not awaited; it only has to stand while the opposite wait is
  // tried.
  void lifecycle.joinReadiness(first.turn, second.turn, later, () => new Promise(() => undefined));
  await expect(lifecycle.joinReadiness(second.turn, first.turn, later, work)).rejects.toThrow('dependency cycle');
  await expect(lifecycle.within(second.turn, 0, work)).rejects.toThrow('no longer available');
  first.end();
  await settle();
  await expect(lifecycle.within(first.turn, later, work)).rejects.toThrow('finished dispatching');
  // The second unit is still running, but the stop raises the generation, so its turn is refused
  // for another reason than the finished one.
  lifecycle.beginStop();
  await expect(lifecycle.within(second.turn, later, work)).rejects.toThrow('no longer available');
});
