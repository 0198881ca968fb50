/** What installs, updates and rollbacks ask of the package cache. A manifest is read only from a generation. */
import path from 'node:path';
import { parsePluginManifestJson } from '#contracts/plugin-api/packages/manifest-json.ts';
import {
  pluginPackageInventoryFromDirectory,
  stagedPluginArtifactSizes,
} from '../../admission/cache/content/directory-inventory.ts';
import {
  type ArtifactHashes,
  type GenerationLease,
  PluginPackageCacheError,
  type PluginPackageInventory,
} from '../../admission/cache/contract.ts';
import type { PluginPackageGenerationCache } from '../../admission/cache/generation-cache.ts';
import { reservePluginPackageCache } from '../../admission/cache/quota/capacity.ts';
import { retryWhilePackageCacheBusy } from '../../admission/cache/quota/transaction.ts';
import { admitInstalledPackageInventory } from '../../admission/cache/storage/installed-inventory.ts';
import { PLUGIN_STAGING_RE } from '../../admission/cache/storage/layout.ts';
import { requirePluginPackageCodeAllowed } from '../../admission/runtime/code-revocation.ts';
import type { PluginPackageRuntimeCache } from '../../admission/runtime/runtime-cache.ts';
import { manifestBytesAt } from './manifest.ts';

export interface CacheCandidate {
  readonly candidateDigest: string;
  readonly artifacts: ArtifactHashes;
  readonly candidateBytes: number;
  /** Of the installed version that it replaces. */
  readonly retiringBytes: number;
  readonly stagedOnDisk: boolean;
}

export interface CachePreflight {
  /** Publishes the staged candidate as a generation that its plugin may run from. */
  materialize(staging: string): Promise<void>;
  release(): Promise<void>;
}

/** Reclaims what nobody holds, and reserves room for a candidate and for the package that it retires. */
export async function preflightRuntimeCandidate(
  cache: Pick<PluginPackageRuntimeCache, 'generations' | 'collect' | 'publishStaged'>,
  pluginsDir: string,
  candidate: CacheCandidate,
): Promise<CachePreflight> {
  const { candidateDigest: digest, artifacts } = candidate;
  const { generations } = cache;
  requirePluginPackageCodeAllowed(digest);
  const reservation = await retryWhilePackageCacheBusy(() => {
    const cacheRoot = generations.inspectCacheRoot();
    cache.collect();
    const candidateCached = generations.hasVerified(digest, artifacts);
    return reservePluginPackageCache({ ...candidate, cacheRoot, pluginsRoot: pluginsDir, candidateCached });
  });
  return {
    async materialize(staging) {
      const captured = Array.from(stagedPluginArtifactSizes(staging), ([name, byteLength]) => ({
        path: name,
        byteLength,
        fileSha256: artifacts.get(name) ?? '',
      }));
      const { file } = reservation;
      const lease = await cache.publishStaged(staging, captured, { digest, file });
      try {
        await retryWhilePackageCacheBusy(() => record(lease.directory, { digest, artifacts }, true, pluginsDir));
      } finally {
        lease.release();
      }
    },
    release: () => reservation.releaseAsync(),
  };
}

/** Proves the bytes that a rollback would restore, and keeps them from being reclaimed until the lease is released. */
export function holdRuntimeRollback(
  generations: PluginPackageGenerationCache,
  pluginsDir: string,
  target: string,
): GenerationLease {
  if (!PLUGIN_STAGING_RE.test(path.relative(pluginsDir, target))) {
    throw new PluginPackageCacheError('rollback directory is outside the installed set');
  }
  const inventory = pluginPackageInventoryFromDirectory(target);
  requirePluginPackageCodeAllowed(inventory.digest);
  const { digest, artifacts } = inventory;
  record(generations.prepare(target, digest, artifacts, { verifyTypedGraph: true }), inventory, false, pluginsDir);
  return generations.lease(inventory.digest);
}

/** Only a candidate may add a row to its plugin's inventory. */
function record(
  directory: string,
  { digest, artifacts }: PluginPackageInventory,
  isCandidate: boolean,
  pluginsDir: string,
): void {
  const id = String(parsePluginManifestJson(manifestBytesAt(directory))['id']);
  admitInstalledPackageInventory(path.dirname(directory), id, directory, digest, artifacts, isCandidate, pluginsDir);
}
