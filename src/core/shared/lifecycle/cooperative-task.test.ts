/*
 * Checks when a cooperative task pauses, how it resumes and how it ends. The first two tests
 * replace `performance.now`, so that either the step count or the time alone decides where a slice
 * ends. The later ones close a task during a pause and drive whole generators through `runSteps`.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { CooperativeTask, runSteps } from './cooperative-task.ts';

afterEach(() => vi.restoreAllMocks());

test.each([
  ['a channel', MessageChannel],
  ['timers', undefined],
  [
    'timers when no channel can be made',
    class {
      constructor() {
        throw new Error('no channel');
      }
    } as unknown as typeof MessageChannel,
  ],
])('a slice ends at its last step and goes on through %s', async (_, Channel) => {
  // The clock stands still, so only the third step can end a slice.
  vi.spyOn(performance, 'now').mockReturnValue(0);
  const task = new CooperativeTask(3, Channel);
  for (let slice = 0; slice < 2; slice += 1) {
    expect(task.checkpoint()).toBeUndefined();
    expect(task.checkpoint()).toBeUndefined();
    const pause = task.checkpoint();
    expect(pause).toBeInstanceOf(Promise);
    // A checkpoint during a pause answers the pending promise and counts no step, so the second
    // slice again has three.
    expect(task.checkpoint()).toBe(pause);
    await pause;
  }
  task.close();
});

test('a slice ends at the first checkpoint after its time, counted from its first checkpoint', async () => {
  const now = vi.spyOn(performance, 'now').mockReturnValue(100);
  const task = new CooperativeTask(1000);
  expect(task.checkpoint()).toBeUndefined();
  now.mockReturnValue(105.9);
  expect(task.checkpoint()).toBeUndefined();
  // The slice began at 100 and its budget is 6 ms: 5.9 ms go on, exactly 6 end it. The next slice
  // counts from its own first checkpoint.
  now.mockReturnValue(106);
  await task.checkpoint();
  expect(task.checkpoint()).toBeUndefined();
  task.close();
});

test('closing lets the waiting driver go on, and never pauses again', async () => {
  const task = new CooperativeTask(1, MessageChannel);
  const pause = task.pause();
  task.close();
  task.close();
  await pause;
  expect(task.checkpoint()).toBeUndefined();
  await task.pause();
});

test('a job that is no longer wanted stops without a result and closes its steps', async () => {
  let finished = false;
  let steps = 0;
  function* count(): Generator<void, string, void> {
    try {
      for (steps = 0; steps < 10; steps += 1) yield;
      return 'done';
    } finally {
      finished = true;
    }
  }
  expect(await runSteps(count(), new CooperativeTask(4), () => true)).toBe('done');
  finished = false;
  // The fourth step leaves `steps` at 3 and fills the slice. After that pause the job is found
  // unwanted, and closing the generator runs its `finally` without another increment.
  expect(await runSteps(count(), new CooperativeTask(4), () => steps < 3)).toBeUndefined();
  expect([finished, steps]).toEqual([true, 3]);
});
