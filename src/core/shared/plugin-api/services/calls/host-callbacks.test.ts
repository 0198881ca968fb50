/*
 * Fills the table of held callbacks to its limit and checks who loses a place. Functions with a
 * giver can be evicted, those without one can't.
 */
import { expect, test } from 'vitest';
import { ServiceHostCallbacks } from './host-callbacks.ts';
import { MAX_HOST_CALLBACKS } from './limits.ts';

test('a loop of calls with callbacks never ends, and takes no room from others', async () => {
  const callbacks = new ServiceHostCallbacks(
    () => {},
    () => expect.fail(),
  );
  const consumer = new AbortController();
  const subscribe = (giver: string, end?: AbortSignal) => {
    const id = callbacks.hold(() => giver);
    callbacks.keepWhileRoom([id], giver, end);
    return id;
  };
  // Held without a giver, so eviction passes it over.
  const withHandle = callbacks.hold(() => 'handle');
  const quiet = subscribe('quiet', consumer.signal);
  const first = subscribe('busy');
  // Once the table is full, each new function takes the place of the oldest from `busy`, the giver
  // with the most; `quiet` has only one and keeps it.
  for (let call = 0; call < 3 * MAX_HOST_CALLBACKS; call += 1) subscribe('busy');
  const newest = callbacks.hold(() => 'newest', 'busy');
  expect(callbacks.size).toBe(MAX_HOST_CALLBACKS);
  await expect(callbacks.call(first, [])).rejects.toThrow('no longer held');
  const kept = [withHandle, quiet, newest].map((id) => callbacks.call(id, []));
  expect(await Promise.all(kept)).toEqual(['handle', 'quiet', 'newest']);

  // The end of the consumer's signal drops what `quiet` gave, even with no need for room.
  consumer.abort();
  await expect(callbacks.call(quiet, [])).rejects.toThrow('no longer held');
});

test('functions that have a handle are never given up for others', () => {
  const callbacks = new ServiceHostCallbacks(
    () => {},
    () => expect.fail(),
  );
  // None has a giver, so there is nothing to evict and the next one is refused.
  for (let call = 0; call < MAX_HOST_CALLBACKS; call += 1) callbacks.hold(() => null);
  expect(() => callbacks.hold(() => null)).toThrow('too many callbacks');
});
