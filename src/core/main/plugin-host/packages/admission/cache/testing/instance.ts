/** Another instance of the application on a profile: publishes, leases, reads and collects, as no privileged user. */
import path from 'node:path';

import { PluginPackageGenerationCache } from '../generation-cache.ts';
import { retryWhilePackageCacheBusy } from '../quota/transaction.ts';
import { rootsIn, writePackage } from './packages.ts';

const NOBODY = 65_534;

// Root ignores file modes, so sealed files would not be put to the test.
if (process.getuid?.() === 0) process.setuid?.(NOBODY);
const profile = process.argv[2]!;
const { cacheRoot, pluginsRoot } = rootsIn(profile);
const cache = new PluginPackageGenerationCache(
  () => cacheRoot,
  () => pluginsRoot,
);
for (let round = 0; round < 12; round += 1) {
  // Twelve rounds give only three texts, so rounds 0, 3, 6 and 9 share a generation, also with
  // other instances.
  const text = `version ${round % 3}`;
  const { source, digest, artifacts } = writePackage(path.join(profile, `${process.pid}-${round}`), { 'a/b': text });
  let lease = await cache.leaseCapturedAsync(digest, artifacts);
  // Another instance may collect the generation between its publication and the lease, so both are
  // repeated.
  while (lease === null) {
    await retryWhilePackageCacheBusy(() => cache.prepare(source, digest, artifacts, {}, undefined, true));
    lease = await cache.leaseCapturedAsync(digest, artifacts);
  }
  // Collecting while the lease is held must leave its generation readable.
  cache.collect();
  if (String(await cache.readArtifactAsync(lease, 'a/b', 100)) !== text) throw new Error('Read other bytes');
  lease.release();
}
