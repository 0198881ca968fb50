/*
 * Keeps the event loop busy in short slices and counts how often a timer still fires in the pauses
 * between them.
 */
import { expect, it } from 'vitest';
import { CooperativeTask } from '#core/shared/lifecycle/cooperative-task.ts';
import { ImmediateChannel } from './immediate-channel.ts';

it('lets timers run in every pause of a task', async () => {
  const task = new CooperativeTask(1, ImmediateChannel);
  let ticks = 0;
  const timer = setInterval(() => (ticks += 1), 1);
  const busyUntil = (end: number): void => {
    while (performance.now() < end);
  };
  // Each slice outlasts the timer's 1 ms, so a tick is due at every pause.
  for (let slice = 0; slice < 20; slice += 1) {
    busyUntil(performance.now() + 2);
    await task.checkpoint();
  }
  clearInterval(timer);
  task.close();
  expect(ticks).toBeGreaterThan(10);
});
