/*
 * Exercises the scheduler with a hand-driven clock, frames and page visibility. `setUp` wires
 * these to small limits, and each test submits batches, runs frames or timers, and compares which
 * view was served, what was reported and how the completions settled. With 10 operations a frame
 * and 2 a slice, a frame of plain operations has room for 5 slices.
 */
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import { expect, test } from 'vitest';
import type { QueuedOp } from './operation-queue.ts';
import { PluginViewFrameScheduler, type PluginViewSchedulerPorts } from './scheduler.ts';
import { createPluginViewScheduler } from './shared-scheduler.ts';

const ops = (count: number, op = 'attr'): QueuedOp[] => Array.from({ length: count }, () => ({ op }));

/**
 * `more` replaces single ports. Limits that aren't given here keep their defaults.
 */
function setUp(more: Partial<PluginViewSchedulerPorts<QueuedOp>> = {}) {
  const timers = createTestClock();
  const frames: (() => void)[] = [];
  const served: string[] = [];
  const violations: string[] = [];
  // `listener` is set only while the scheduler listens, so undefined shows that it is at rest.
  const page = { isHidden: false, listener: undefined as ((hidden: boolean) => void) | undefined };
  const ports: PluginViewSchedulerPorts<QueuedOp> = {
    timers,
    clock: { schedule: (callback) => frames.push(callback) },
    visibility: {
      hidden: () => page.isHidden,
      listen: (listener) => ((page.listener = listener), () => (page.listener = undefined)),
    },
    limits: { opsPerFrame: 10, opsPerSlice: 2, hiddenOpsPerTick: 2, maxPendingOpsPerView: 20 },
    // Logs one entry for each slice, not for each operation.
    applier: (key) => () => void served.push(key),
    onViolation: (key, message) => violations.push(`${key}: ${message}`),
    ...more,
  };
  // Takes the waiting callbacks out first, so a frame that is requested while they run waits for
  // the next call.
  const frame = (): void => frames.splice(0).forEach((callback) => callback());
  return { scheduler: new PluginViewFrameScheduler(ports), ports, timers, frames, frame, served, violations, page };
}

// In the second case `b` leads for three slices, the fourth goes to `a` as the one in the
// background, and the count starts again with `b`.
test.each([
  ['equal views take turns', 'attr', 'ababa'],
  ['a view that moves the caret leads, but every fourth slice is the other one’s', 'focus', 'bbbab'],
])('%s', (_name, op, order) => {
  const { scheduler, frame, served } = setUp();
  void scheduler.submit('a', ops(20));
  void scheduler.submit('b', ops(20, op));
  frame();
  expect(served.join('')).toBe(order);
});

// The 20 operations fit exactly; one more makes 21. That fails the earlier completion too, and a
// later submit gets the same error, yet the violation is reported once.
test('one operation past the bound fails the view, and all that it waits for, until it is forgotten', async () => {
  const { scheduler, frame, violations, served, page } = setUp();
  const accepted = scheduler.submit('a', ops(20));
  const message = 'view render queue overflow: 21 pending operations exceed the frame bound of 20';
  for (const completion of [scheduler.submit('a', ops(1)), accepted, scheduler.submit('a', ops(1))]) {
    await expect(completion).rejects.toThrow(message);
  }
  expect([violations, page.listener]).toEqual([[`a: ${message}`], undefined]);
  scheduler.forget('a');
  const again = scheduler.submit('a', ops(1));
  // The frame requested before the failure is still in the list, but it is outdated, so the single
  // operation is served once.
  frame();
  await again;
  expect(served).toEqual(['a']);
});

// Fifteen yields need 16 calls of `next`: the first frame spends 10 and the second the remaining
// 6, so nothing is logged after one frame. The view `leaves` is forgotten inside its fourth step,
// which runs on to its `yield`; then the generator is ended without finishing, and its completion
// still resolves.
test('a batch in steps is applied with its last step, and ended when its view goes in the middle of one', async () => {
  const log: string[] = [];
  const { scheduler, frame } = setUp({
    applier: (key) =>
      function* () {
        try {
          for (let step = 0; step < 15; step++) {
            if (key === 'leaves' && step === 3) scheduler.forget(key);
            yield;
          }
          log.push(`${key} finished`);
        } finally {
          log.push(`${key} ended`);
        }
      },
  });
  const applied = scheduler.submit('a', ops(1)).then(() => log.push('a applied'));
  frame();
  await Promise.resolve();
  expect(log).toEqual([]);
  frame();
  await applied;
  const dropped = scheduler.submit('leaves', ops(1));
  frame();
  await dropped;
  expect(log).toEqual(['a finished', 'a ended', 'a applied', 'leaves ended']);
});

// The key `gone` has no applier, which counts as a view that has left: its completion resolves,
// and nothing is reported.
test('a refusal is not reported twice, a throw once, and neither stops another view', async () => {
  const answers: Record<string, () => unknown> = {
    refuses: () => false,
    throws: () => JSON.parse('') as unknown,
    fine: () => 1,
  };
  const { scheduler, frame, violations } = setUp({ applier: (key) => answers[key] });
  const all = Promise.allSettled(['refuses', 'throws', 'fine', 'gone'].map((key) => scheduler.submit(key, ops(1))));
  frame();
  expect((await all).map(({ status }) => status)).toEqual(['rejected', 'rejected', 'fulfilled', 'fulfilled']);
  expect(violations).toEqual([expect.stringMatching(/^throws: /)]);
});

// The fallback timer applies 2 of the 14 operations at 200 ms, and the hidden tick 2 more. The 10
// that remain fit the budget of a frame, so becoming visible serves five slices at once, seven in
// all, and the listener goes.
test('without frames a timer goes on slowly; a window that is seen again catches up at once', async () => {
  const { scheduler, timers, frame, frames, served, page } = setUp();
  void scheduler.submit('a', ops(14));
  await timers.advance(200);
  expect(served.length).toBe(1);
  page.listener?.(true);
  // This frame was requested before the page was hidden, so it must do nothing.
  frame();
  await timers.advance(250);
  expect([served.length, frames.length]).toEqual([2, 0]);
  page.listener?.(false);
  expect([served.length, page.listener]).toEqual([7, undefined]);
});

// Both hosts are created with the same scope, so two submits request one frame. Its five slices
// alternate; after the first host is disposed, the next five all go to `two`.
test('the hosts of a window share one budget, and one that leaves takes only its own views along', async () => {
  const { ports, frames, frame, served } = setUp();
  const scope = {};
  const [first, second] = [createPluginViewScheduler(ports, scope), createPluginViewScheduler(ports, scope)];
  void first.submit('one', ops(20));
  void second.submit('two', ops(20));
  expect(frames.length).toBe(1);
  frame();
  first.dispose();
  frame();
  expect(served).toEqual('one two one two one two two two two two'.split(' '));
  await expect(first.submit('one', ops(1))).rejects.toThrow('plugin_view_scheduler_disposed');
});
