/*
 * Drives the launch cache through its public methods, over real files in a temporary folder. Clock
 * and pause are replaced where time matters, so no test waits for a restart delay. The last test
 * calls the Windows publishing function directly with a made-up process result, so it needs no
 * native program.
 */
import { chmodSync, linkSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { PLUGIN_SIDECAR_LIMITS } from '#contracts/plugin-api/sidecars/limits.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import type { SidecarLaunchLease } from '../../../language-services/plugins/contract.ts';
import {
  PluginSidecarLaunchCache,
  publishWindowsSidecarCacheEntry,
  type SidecarLaunchCachePorts,
} from './sidecar-launch-cache.ts';

const SCRIPT = Buffer.from('serve();');

function launchCache(clock: Pick<SidecarLaunchCachePorts, 'now' | 'pause'> = {}): PluginSidecarLaunchCache {
  return new PluginSidecarLaunchCache({ cacheDir: join(temporaryFolder(), 'sidecars'), ...clock });
}

// Each change breaks one thing that a pin relies on: the missing write permission, the single
// name, or the identity of the file. In the last case the digest still matches.
test.each([
  ['made writable', (path: string) => chmodSync(path, 0o600)],
  ['linked', (path: string) => linkSync(path, `${path}.link`)],
  [
    'replaced by the same bytes',
    (path: string) => {
      writeFileSync(`${path}.new`, SCRIPT, { mode: 0o400 });
      renameSync(`${path}.new`, path);
    },
  ],
])('a script that was %s is not launched until its plugin is forgotten', async (_name, change) => {
  const cache = launchCache();
  const prepareOne = (): Promise<SidecarLaunchLease> => cache.prepare('a', 'server', 'bin/server.mjs', SCRIPT);
  // Both calls may publish to the same path at once; whichever comes second has to accept the file
  // that is there.
  const [lease, twin] = await Promise.all([prepareOne(), prepareOne()]);
  cache.recheck(lease);
  cache.recheck(twin);
  change(lease.scriptPath);
  expect(() => cache.recheck(lease)).toThrow('server no longer matches the digest it was admitted under');
  await expect(prepareOne()).rejects.toThrow('quarantined');
  cache.forget('a');
  // A writable or linked copy is removed and published anew. The replaced one has the right bytes
  // and permissions, so it is simply pinned under its new identity.
  cache.recheck(await prepareOne());
});

test('a burst of exits quarantines; old exits and other plugins do not count', () => {
  const { restartBurst, restartWindowMs } = PLUGIN_SIDECAR_LIMITS;
  let now = 0;
  const cache = launchCache({ now: () => now });
  const exits = (count: number): boolean[] =>
    Array.from({ length: count }, () => cache.noteUnexpectedExit('ab', 'server'));
  exits(restartBurst - 1);
  // Moves the earlier exits out of the window, so a whole new burst is needed and only its last
  // exit quarantines.
  now += restartWindowMs + 1;
  expect(exits(restartBurst).indexOf(true)).toBe(restartBurst - 1);
  // "a" is a prefix of "ab", but they are different plugins.
  cache.forget('a');
  expect(cache.isQuarantined('ab', 'server')).toBe(true);
});

test('a sidecar waits longer after each crash, and not at all once its plugin was forgotten', async () => {
  let now = 0;
  const waits: number[] = [];
  // Pausing just moves the clock on.
  const cache = launchCache({ now: () => now, pause: async (ms) => (waits.push(ms), (now += ms)) });
  for (const _crash of ['first', 'second']) {
    await cache.prepare('a', 'server', 'server.mjs', SCRIPT);
    cache.noteUnexpectedExit('a', 'server');
  }
  now += 100;
  await cache.prepare('a', 'server', 'server.mjs', SCRIPT);
  await cache.prepare('a', 'other', 'server.mjs', SCRIPT);
  // The first start has no crash behind it. After the second crash 100 ms have already passed, so
  // 900 of 1000 are left. The other sidecar doesn't wait.
  expect(waits).toEqual([500, 900]);
  cache.noteUnexpectedExit('a', 'server');
  cache.forget('a');
  await cache.prepare('a', 'server', 'server.mjs', SCRIPT);
  expect(waits).toHaveLength(2);
});

test("the native publisher's statuses 0 and 2 are success", async () => {
  const launcher = join(temporaryFolder(), 'launcher');
  writeFileSync(launcher, '');
  const publish = (code: number, program = launcher): Promise<string> =>
    publishWindowsSidecarCacheEntry('from', 'to', 'digest', program, async () => ({
      code,
      stdout: '',
      stderr: '',
    })).then(
      () => 'published',
      (error: Error) => error.message.split(' ').at(-1)!,
    );
  // A bare name is turned down as a launcher, whatever status the process would give.
  const outcomes = await Promise.all([publish(0), publish(2), publish(1), publish(0, 'launcher')]);
  expect(outcomes).toEqual(['published', 'published', 'refused', 'unavailable']);
});
