/*
 * Installs one zip of 500 random files into a new user data folder per round and compares that
 * with Python unpacking the same archive and syncing the files. The installer, its coordinator and
 * the package cache are the host's own, while the callbacks around them are cut down to what this
 * path needs: the cache publishes in this thread, and the review does no more than hash.
 */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { pluginPackageInventoryFromArtifactHashes } from '#core/main/plugin-host/packages/admission/cache/content/digest.ts';
import { pluginPackageDigestFromDirectory } from '#core/main/plugin-host/packages/admission/cache/content/directory-inventory.ts';
import { PluginPackageGenerationCache } from '#core/main/plugin-host/packages/admission/cache/generation-cache.ts';
import { removePrivateTree } from '#core/main/plugin-host/packages/admission/cache/storage/private-tree.ts';
import { rootsIn } from '#core/main/plugin-host/packages/admission/cache/testing/packages.ts';
import { validateManifest } from '#core/main/plugin-host/packages/admission/manifests/package-manifest.ts';
import type { PluginPackageRuntimeCache } from '#core/main/plugin-host/packages/admission/runtime/runtime-cache.ts';
import { PluginInstallCoordinator } from '#core/main/plugin-host/packages/installation/coordinator.ts';
import { PluginPackageInstaller } from '#core/main/plugin-host/packages/installation/installer.ts';
import { preflightRuntimeCandidate } from '#core/main/plugin-host/packages/installation/sources/cache-mutations.ts';
import { pluginUpdateCandidate } from '#core/main/plugin-host/packages/updates/rules/candidates.ts';
import { zipFixture } from '#core/main/platform/zip/testing.ts';
import { requireProgram } from '#test/programs.mjs';
import type { Bench } from '../support/harness.ts';

/** With the cache, and with the three hashings that the manager adds: for the review, its check and the first lease. */
async function installInto(userDataDir: string, archive: string): Promise<void> {
  // Without the recursive option this throws if the folder exists, so each call needs a path not
  // used before.
  mkdirSync(userDataDir);
  const { cacheRoot, pluginsRoot: pluginsDir } = rootsIn(userDataDir);
  const generations = new PluginPackageGenerationCache(() => cacheRoot);
  // Here without the thread that publishes.
  const cache = {
    generations,
    async collectAsync() {},
    // The parameters take their types from the host's own cache, so a change of its signature
    // shows here when types are checked. The captured hashes become the digest and the inventory,
    // the generation is prepared from them, and the caller gets a lease on it.
    async publishStaged(...[source, captured, reservation]: Parameters<PluginPackageRuntimeCache['publishStaged']>) {
      const { digest, artifacts } = pluginPackageInventoryFromArtifactHashes(captured);
      generations.prepare(source, digest, artifacts, { verifyTypedGraph: true }, reservation, true);
      return generations.lease(digest);
    },
  };
  const report = console.error;
  // The folder's name is the manifest's id, large; another id there needs another path here.
  const hashInstalled = (): string => pluginPackageDigestFromDirectory(path.join(pluginsDir, 'large'));
  await new PluginPackageInstaller({
    dir: pluginsDir,
    installs: new PluginInstallCoordinator({ pluginsDir, userDataDir, ownedPaths: () => [], report, announce() {} }),
    shell: null as never,
    validateManifest,
    isBuiltin: () => false,
    updateCandidate: pluginUpdateCandidate,
    preflightCache: (candidate) => preflightRuntimeCandidate(cache, pluginsDir, candidate),
    // Hashes the staged files at the review and the installed ones at validate;
    // forgetCachedPackage below hashes the installed ones again, which makes the three.
    async reviewPermissions(_manifest, staging) {
      pluginPackageDigestFromDirectory(staging);
      return { validate: async () => hashInstalled(), commit() {} };
    },
    forgetCachedPackage: hashInstalled,
    entry: () => null as never,
    report,
  }).installZip(() => null, archive);
}

const bench: Bench = async (compare) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'vorn-bench-'));
  try {
    const data = Array.from({ length: 500 }, (_, index) => `${index % 10}/${index}.bin`);
    const manifest = { id: 'large', name: 'Large', version: '1.0.0', api: 3, main: 'main.js' };
    const archive = path.join(folder, 'large.zip');
    const declared = { ...manifest, activationEvents: ['onStartup'], build: { packageData: data } };
    // The data is random, so compression could hardly bring the archive below its 21,000,000
    // bytes.
    const entries = [
      { name: 'plugin.json', content: JSON.stringify(declared) },
      { name: 'main.js', content: 'export function activate() {}' },
      ...data.map((name) => ({ name, content: randomBytes(42_000) })),
    ];
    writeFileSync(archive, zipFixture(entries));
    let round = 0;
    // Both sides draw from this one counter, so no folder is used twice: 0 for the first call, 1
    // for the next.
    const fresh = (): string => path.join(folder, String(round++));
    const extract = (): void => {
      const target = fresh();
      execFileSync(requireProgram('systemPython'), ['-m', 'zipfile', '-e', archive, target]);
      // Unpacking alone may leave the data in the system's write cache; naming each file to sync
      // makes the peer wait for the disk as well.
      execFileSync(
        'sync',
        entries.map(({ name }) => path.join(target, name)),
      );
    };
    await compare({
      name: 'installing a zip of 500 files and 20 MiB',
      run: () => installInto(fresh(), archive),
      peer: { name: 'python3 -m zipfile -e, and sync of each file', run: extract },
      rounds: 5,
      atMost: { ratio: 3 },
    });
  } finally {
    removePrivateTree(folder);
  }
};
export default bench;
