/*
 * Runs the quota code of the package cache against real files in a temporary profile. The tests go
 * from the lock, over the bytes on disk, to reservations that are checked against the budget.
 * Several end by listing the cache root, since a lock or reservation left there would affect later
 * callers.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import path from 'node:path';

import { expect, test } from 'vitest';

import { temporaryFolder } from '../../../../../filesystem/testing/temporary-folder.ts';
import { PLUGIN_PACKAGE_CACHE_MAX_BYTES } from '../limits.ts';
import { runCacheReadAsync, runCacheReadSync, step } from '../reads/program.ts';
import { QUOTA_LOCK, QUOTA_RECOVERY_LOCK } from '../storage/layout.ts';
import { cacheEntries, rootsIn } from '../testing/packages.ts';
import { reservePluginPackageCache, reservePluginPackageCacheBatchAsync } from './capacity.ts';
import { reservationBytes } from './reservations.ts';
import { isPackageCacheBusy, quotaTransaction, withPluginPackageQuotaGate } from './transaction.ts';
import { cacheUsage } from './usage.ts';

const name = (digit: string): string => digit.repeat(64);
const digest = (digit: string): string => `sha256:${name(digit)}`;

function profile() {
  const roots = rootsIn(temporaryFolder());
  mkdirSync(roots.cacheRoot, { mode: 0o700 });
  const put = (root: string, relative: string, bytes: number): void => {
    mkdirSync(path.dirname(path.join(root, relative)), { recursive: true });
    writeFileSync(path.join(root, relative), '');
    // Only the length is set, so a file close to the whole budget needs hardly any disk where the
    // file system keeps sparse files.
    truncateSync(path.join(root, relative), bytes);
  };
  return { roots, ...roots, put };
}

// The second row names the parent process, which is alive: the lease decides who owns the gate, so
// not even a live pid in the lock file may hold a caller up.
test.each([
  [QUOTA_LOCK, ''],
  [QUOTA_LOCK, JSON.stringify({ pid: process.ppid, nonce: '0'.repeat(24) })],
  [QUOTA_RECOVERY_LOCK, ''],
])('a left-over %s holding %j stops nobody', (lock, content) => {
  const { cacheRoot } = profile();
  writeFileSync(path.join(cacheRoot, lock), content);
  const owner = withPluginPackageQuotaGate(cacheRoot, () => readFileSync(path.join(cacheRoot, QUOTA_LOCK), 'utf8'));
  expect(JSON.parse(owner).pid).toBe(process.pid);
  expect(cacheEntries(cacheRoot)).toEqual([]);
});

test('during a transaction a blocking caller is refused as busy, and a non-blocking one waits', async () => {
  const { cacheRoot, roots } = profile();
  const [entered, finish] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  // Keeps the transaction open until the test ends it. Once entered resolves, the lease is taken
  // and the lock file written.
  const work = step({ async: () => (entered.resolve(), finish.promise) });
  const first = runCacheReadAsync(quotaTransaction(cacheRoot, work));
  await entered.promise;
  // A wait that blocks would keep this same process from finishing the work it waits for.
  await expect(async () => withPluginPackageQuotaGate(cacheRoot, () => {})).rejects.toSatisfy(isPackageCacheBusy);
  const second = reservePluginPackageCacheBatchAsync({ ...roots, candidates: [{ digest: digest('a'), bytes: 1 }] });
  // The first transaction ends by failing, and the second must still get its turn.
  setTimeout(() => finish.reject(new Error('failed')), 30);
  await expect(first).rejects.toThrow('failed');
  const [reservation] = await second;
  await Promise.all([reservation!.releaseAsync(), reservation!.releaseAsync()]);
  reservation!.release();
  expect(cacheEntries(cacheRoot)).toEqual([]);
});

test('generations, inventories and rollback sets count; locks and installed packages do not', () => {
  const { cacheRoot, pluginsRoot, put } = profile();
  const usage = () => runCacheReadSync(cacheUsage(cacheRoot, pluginsRoot));
  put(cacheRoot, `${name('a')}/deep/file`, 1);
  put(cacheRoot, '.installed-inventory.my.plugin.json', 10);
  put(pluginsRoot, '.my-plugin-0af3.old/file', 100);
  for (const other of ['my-plugin/file', '.my-plugin-0af3.tmp/file']) put(pluginsRoot, other, 1000);
  for (const end of ['lock', `lock.7.${'0'.repeat(16)}.dead`]) put(cacheRoot, `.${name('a')}.${end}`, 1000);
  // 1 for the generation, 10 for the inventory and 100 for the rollback set; any of the entries of
  // 1000 would show at once.
  expect(usage()).toBe(111);
  put(cacheRoot, 'stray', 0);
  expect(usage).toThrow('unsafe cache entry');
  rmSync(path.join(cacheRoot, 'stray'));
  symlinkSync('/', path.join(cacheRoot, name('a'), 'link'));
  expect(usage).toThrow('unsafe cache entry');
});

test('the budget may be reached and not passed, with what others have reserved', async () => {
  const { cacheRoot, roots, put } = profile();
  const reserve = (digit: string, candidateBytes: number, retiringBytes = 0, candidateCached = false) =>
    reservePluginPackageCache({
      ...roots,
      candidateDigest: digest(digit),
      candidateBytes,
      retiringBytes,
      candidateCached,
    });
  put(cacheRoot, `${name('a')}/file`, PLUGIN_PACKAGE_CACHE_MAX_BYTES - 100);
  // The pid belongs to a process that has ended. The empty file is no JSON, so this passes only if
  // the owner is checked before the content is read.
  writeFileSync(path.join(cacheRoot, `.quota.${spawnSync('true').pid}.${'0'.repeat(24)}.reserve`), '');
  // Brings the sum to 40 below the budget, so 41 more are refused. The candidate after that is
  // cached: its 5000 bytes don't count, and its 40 retiring bytes fill the budget exactly.
  await reserve('b', 50, 10);
  await expect(reserve('c', 41)).rejects.toThrow('exceed 4 GiB');
  await reserve('a', 5000, 40, true);
  // With b on disk its 50 bytes are no longer promised, which leaves 10 and 40 retiring bytes.
  put(cacheRoot, `${name('b')}/file`, 50);
  expect(runCacheReadSync(reservationBytes(cacheRoot))).toBe(50);
});

test('a batch reserves what is missing, and nothing when it is refused or aborted at any moment', async () => {
  const { cacheRoot, roots, put } = profile();
  put(cacheRoot, `${name('a')}/file`, 1);
  const batch = (digits: string, signal?: AbortSignal) =>
    reservePluginPackageCacheBatchAsync(
      { ...roots, candidates: digits.split('').map((digit) => ({ digest: digest(digit), bytes: 5 })) },
      signal,
    );
  await expect(batch('bcb')).rejects.toThrow('invalid startup cache candidate');
  // Round n lets n abort checks pass and fails the next one, so the abort lands on each check in
  // turn until a batch gets through.
  for (let checks = 0; ; checks += 1) {
    const { signal } = new AbortController();
    let left = checks;
    signal.throwIfAborted = () => {
      if ((left -= 1) < 0) throw new Error('gave up');
    };
    const made = await batch('abc', signal).catch((error: Error) => {
      expect(error.message).toBe('gave up');
    });
    if (made !== undefined) return expect(made.map((one) => one.digest)).toEqual([digest('b'), digest('c')]);
    expect(cacheEntries(cacheRoot)).toEqual([name('a')]);
  }
});
