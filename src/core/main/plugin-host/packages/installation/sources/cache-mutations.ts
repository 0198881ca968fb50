/** What installs, updates and rollbacks ask of the package cache. A manifest is read only from a generation. */
import path from 'node:path';
import { parsePluginManifestJson } from '#contracts/plugin-api/packages/manifest-json.ts';
import { pluginPackageInventoryFromDirectory } from '../../admission/cache/content/directory-inventory.ts';
import {
  type ArtifactHashes,
  type CacheReservation,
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
  generations: PluginPackageGenerationCache,
  pluginsDir: string,
  collect: () => void,
  candidate: CacheCandidate,
): Promise<CachePreflight> {
  const { candidateDigest: digest, artifacts } = candidate;
  requirePluginPackageCodeAllowed(digest);
  const reservation = await retryWhilePackageCacheBusy(() => {
    const cacheRoot = generations.inspectCacheRoot();
    collect();
    const candidateCached = generations.hasVerified(digest, artifacts);
    return reservePluginPackageCache({ ...candidate, cacheRoot, pluginsRoot: pluginsDir, candidateCached });
  });
  return {
    materialize: (staging) =>
      retryWhilePackageCacheBusy(() => admit(generations, pluginsDir, staging, { digest, artifacts }, reservation)),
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
  admit(generations, pluginsDir, target, inventory);
  return generations.lease(inventory.digest);
}

/** Only a candidate, which has a reservation, may add a row to its plugin's inventory. */
function admit(
  generations: PluginPackageGenerationCache,
  pluginsDir: string,
  source: string,
  { digest, artifacts }: PluginPackageInventory,
  reservation?: CacheReservation,
): void {
  const directory = generations.prepare(source, digest, artifacts, { verifyTypedGraph: true }, reservation);
  const id = String(parsePluginManifestJson(manifestBytesAt(directory))['id']);
  const isCandidate = reservation !== undefined;
  admitInstalledPackageInventory(path.dirname(directory), id, directory, digest, artifacts, isCandidate, pluginsDir);
}
