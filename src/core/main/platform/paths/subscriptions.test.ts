/*
 * Runs subscriptions against a real temporary directory: each subscriber should hear of its own
 * name only, and a listener's exception should reach the error callback instead of the other
 * subscribers.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';

import { expect, test, vi } from 'vitest';

import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { subscribeWatchedObservations } from './observations.ts';

test('a subscriber hears of its own entries, and last of all that they can no longer be watched', async () => {
  const directory = path.join(temporaryFolder(), 'watched');
  const heard: string[] = [];
  const subscribe = (name: string) =>
    subscribeWatchedObservations(
      [{ directory, names: [name] }],
      (unavailable) => {
        if (name === 'failing') throw new Error('failed');
        heard.push(`${name} ${unavailable ? 'lost' : 'changed'}`);
      },
      (error) => heard.push((error as Error).message),
    );
  subscribe('early');
  subscribe('failing');
  // The directory doesn't exist yet, but the loss is reported only in a later turn, never from
  // inside the subscribing call.
  expect(heard).toEqual([]);
  await new Promise(setImmediate);
  expect(heard.splice(0)).toEqual(['early lost', 'failed']);

  mkdirSync(directory);
  subscribe('gone')();
  subscribe('quiet');
  subscribe('mine');
  for (const name of ['gone', 'other', 'mine']) writeFileSync(path.join(directory, name), '');
  // A set, because one write may be reported more than once; `gone` had already unsubscribed, and
  // nobody asked for `other`.
  await vi.waitFor(() => expect(new Set(heard)).toEqual(new Set(['mine changed'])), 10_000);
  rmSync(directory, { recursive: true });
  await vi.waitFor(() => expect(heard.slice(-2)).toEqual(['quiet lost', 'mine lost']), 10_000);
});
