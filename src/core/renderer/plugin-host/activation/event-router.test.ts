/*
 * Checks the event router through the answers of publish and the envelopes that drain hands out.
 * Each case builds its own router, so epochs count from 1 again, and short strings let one
 * comparison cover order, numbering and losses.
 */
import { expect, test } from 'vitest';
import { PluginEventRouter } from './event-router.ts';

const numbers = (router: PluginEventRouter, max?: number) =>
  router
    .drain(max)
    .map(({ partition, partitionEpoch, seq, dropped }) => `${partition}@${partitionEpoch}.${seq}-${dropped}`);

// Of three themes only number 3 is left, so 2 count as dropped; its partition is empty although a
// key was given.
test.each([
  ['theme', 3, { displaced: 1 }, '@1.3-2', 1],
  ['fileOpen', 9, { displaced: 1 }, 'a@1.2-1', 8],
  ['fileSave', 9, { reason: 'overflow' }, 'a@1.1-0', 8],
] as const)('a full queue of %s follows its policy', (kind, count, last, first, delivered) => {
  const router = new PluginEventRouter();
  expect(Array.from({ length: count }, () => router.publish(kind, null, 'a')).at(-1)).toMatchObject(last);
  const drained = numbers(router);
  expect([drained[0], drained.length]).toEqual([first, delivered]);
});

test('an event without its document or against the direction is refused', () => {
  expect(new PluginEventRouter().publish('doc', 1)).toMatchObject({ reason: 'missing-partition' });
  expect(new PluginEventRouter({ direction: 'up' }).publish('theme', 1)).toMatchObject({ reason: 'wrong-direction' });
});

test('a busy document starves no other, also when one event is taken at a time', () => {
  const router = new PluginEventRouter();
  for (const key of 'aaaab') router.publish('fileOpen', null, key);
  // The rotation outlives a call, so the second drain begins at b while a still holds three
  // events.
  expect([...numbers(router, 1), ...numbers(router, 1)]).toEqual(['a@1.1-0', 'b@2.1-0']);
});

test('a rollover, an eviction and a long silence each begin a new epoch', () => {
  let now = 0;
  const router = new PluginEventRouter({ seqLimit: 3, partitionsPerKind: 2, partitionTtlMs: 100, now: () => now++ });
  for (const key of 'aaa') router.publish('fileOpen', null, key);
  expect(numbers(router)).toEqual(['a@1.1-0', 'a@1.2-0', 'a@2.1-0']);
  // Creating c evicts a, the one touched longest ago; a then returns, evicts b with its waiting
  // event, and gets epoch 5.
  for (const key of 'bca') router.publish('fileOpen', null, key);
  expect(numbers(router).sort()).toEqual(['a@5.1-0', 'c@4.1-0']);
  router.publish('fileOpen', null, 'a');
  now += 200;
  // A new partition triggers the sweep, which removes a together with the event it still held.
  router.publish('theme', null);
  expect(numbers(router)).toEqual(['@6.1-0']);
});
