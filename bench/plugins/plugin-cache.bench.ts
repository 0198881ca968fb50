/*
 * Times one lease of a cached package against a plain loop that opens, reads and hashes the same
 * files. Both sides work on the directory that the cache prepared beforehand, so neither writing
 * nor admitting the package counts, and the lease may take at most twice as long as the loop.
 */
import { createHash, randomBytes } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { PluginPackageGenerationCache } from '#core/main/plugin-host/packages/admission/cache/generation-cache.ts';
import { removePrivateTree } from '#core/main/plugin-host/packages/admission/cache/storage/private-tree.ts';
import { rootsIn, writePackage } from '#core/main/plugin-host/packages/admission/cache/testing/packages.ts';
import type { Bench } from '../support/harness.ts';

/** Every start hashes each plugin's cached package before anything of it is read. */
const bench: Bench = async (compare) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'vorn-bench-'));
  try {
    // 500 files of 42,000 bytes make 21,000,000 bytes, or about 20 MiB, spread over ten folders of
    // fifty files each.
    const files = Array.from({ length: 500 }, (_, index) => [`${index % 10}/${index}.bin`, randomBytes(42_000)]);
    const { source, digest, artifacts } = writePackage(path.join(folder, 'source'), Object.fromEntries(files));
    const cache = new PluginPackageGenerationCache(() => rootsIn(folder).cacheRoot);
    const directory = cache.prepare(source, digest, artifacts);
    const hashAll = async (): Promise<void> => {
      for (const name of artifacts.keys()) {
        // The handle closes at the end of each turn, so the loop holds one file open at a time.
        await using file = await open(path.join(directory, name));
        createHash('sha256')
          .update(await file.readFile())
          .digest();
      }
    };
    await compare({
      name: 'leasing a cached package of 500 files and 20 MiB',
      run: async () => (await cache.leaseCapturedAsync(digest, artifacts))!.release(),
      peer: { name: 'open, read and SHA-256', run: hashAll },
      rounds: 7,
      atMost: { ratio: 2 },
    });
  } finally {
    removePrivateTree(folder);
  }
};
export default bench;
