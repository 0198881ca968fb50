/*
 * Checks in what order work on plugin packages runs and how long it holds what it uses. The turn
 * queue and the read scope are driven directly with tiny tasks; the other tests start a whole
 * package layer on a temporary profile and look at digests, failures and reservation files. Timing
 * is steered by promises that a test resolves itself and by turns of the event loop; only the
 * quota test waits for real time.
 */
import { readdirSync } from 'node:fs';
import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { BUSY_WAIT_SYNC_MS } from '../cache/limits.ts';
import { quotaTransaction } from '../cache/quota/transaction.ts';
import { runCacheReadAsync, step } from '../cache/reads/program.ts';
import { PluginPreparationPriority } from '../declarations/preparation.ts';
import type { PreparationPriority } from '../records.ts';
import { packageProfile, startPackages, writePackage } from '../testing.ts';
import { PluginArtifactReadScope } from './artifact-read-scope.ts';
import { PhysicalTurns } from './physical-turns.ts';

// All five turns are asked for before the first one runs. 'urgent' goes first and promotes 'late'
// while 'slow' still waits, so 'late' comes second. The turn without a priority is the barrier:
// 'behind' is foreground, yet it stays after it because it was asked for later.
test('a foreground turn overtakes background ones, also when promoted late, but never a barrier', async () => {
  const turns = new PhysicalTurns();
  const late = new PluginPreparationPriority('background');
  const order: string[] = [];
  const turn = (name: string, priority?: PreparationPriority): Promise<void> =>
    turns.physicalTurn(async () => {
      order.push(name);
      if (name === 'urgent') late.promote();
    }, priority);
  await Promise.all([
    turn('slow', 'background'),
    turn('late', late),
    turn('urgent', 'foreground'),
    turn('barrier'),
    turn('behind', 'foreground'),
  ]);
  expect(order).toEqual(['urgent', 'late', 'slow', 'barrier', 'behind']);
});

test('requests for one package share a reservation until the last has ended', async () => {
  const profile = packageProfile([writePackage('a')]);
  const { cache } = startPackages(profile);
  const reservations = async (): Promise<number> =>
    readdirSync(profile.cache).filter((name) => name.endsWith('.reserve')).length;
  // The inner request ends first while the outer one still holds the reservation, so both counts
  // taken inside are 1. The file is gone only after the outer callback, which gives the final 0.
  const counts = await cache.withStartupReservation(
    ['a'],
    async () => [await cache.withStartupReservation(['a'], reservations, 'foreground'), await reservations()],
    'background',
  );
  expect([...counts, await reservations()]).toEqual([1, 1, 0]);
  await expect(cache.prepublishStartup(['a'])).rejects.toThrow('startup publication is not reserved');
});

test('a package that is forgotten before its commit is not published, and the thread goes on', async () => {
  const { cache } = startPackages(packageProfile([writePackage('a'), writePackage('b')]));
  // `meanwhile` runs one turn of the event loop after the publication was started, so the
  // forgetting falls between its start and its commit.
  const publish = (id: string, meanwhile = () => {}): Promise<void> =>
    cache.withStartupReservation([id], async () => {
      await Promise.all([cache.prepublishStartup([id]), nextTurn().then(meanwhile)]);
    });
  await expect(publish('a', () => cache.forget('a'))).rejects.toThrow('startup package incarnation changed');
  await publish('b');
  expect([cache.digest('a'), cache.digest('b')]).toEqual([null, expect.any(String)]);
});

test('two reads run at once, and those that wait end with the quit', async () => {
  const reads = new PluginArtifactReadScope();
  const held = Promise.withResolvers<void>();
  const work = vi.fn(() => held.promise);
  const outcomes = Promise.allSettled([1, 2, 3, 4].map(() => reads.run(work)));
  await nextTurn();
  // The quit begins before the work is released, so the two waiting reads never get a slot. The
  // two that did start are rejected as well, although their work resolves.
  const quit = reads.dispose();
  held.resolve();
  await quit;
  expect(await outcomes).toEqual(Array(4).fill({ status: 'rejected', reason: 'application-quit' }));
  expect(work).toHaveBeenCalledTimes(2);
});

test('a preparation waits while another instance holds the quota', async () => {
  const profile = packageProfile([writePackage('a')], [writePackage('b')]);
  const { cache, failures } = startPackages(profile);
  const root = cache.generations.inspectCacheRoot();
  // Answers once the quota is really held. `ended` is wrapped in an object because an async
  // function that returned the bare promise would keep its caller waiting until the hold is over.
  const holdQuota = async (): Promise<{ ended: Promise<void> }> => {
    const held = Promise.withResolvers<void>();
    const wait = step({ async: () => (held.resolve(), pause(4 * BUSY_WAIT_SYNC_MS)) });
    const ended = runCacheReadAsync(quotaTransaction(root, wait));
    await held.promise;
    return { ended };
  };
  const { ended } = await cache.withStartupReservation(['a', 'b'], async () => {
    const first = await holdQuota();
    await Promise.all([cache.prepublishStartup(['a']), cache.prepublishStartup(['b']), first.ended]);
    // The quota is held again when the callback ends, so giving up the reservation meets a busy
    // quota too.
    return await holdQuota();
  });
  await ended;
  expect([cache.digest('a'), cache.digest('b'), failures]).toEqual([expect.any(String), expect.any(String), []]);
});
