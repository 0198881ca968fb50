/** What installs, updates and rollbacks ask of the package cache. A manifest is read only from a generation. */
import path from 'node:path';
import { parsePluginManifestJson } from '#contracts/plugin-api/packages/manifest-json.ts';
import {
  pluginPackageInventorySteps,
  stagedPluginArtifactSizesSteps,
} from '../../admission/cache/content/directory-inventory.ts';
import {
  type ArtifactHashes,
  type GenerationLease,
  PluginPackageCacheError,
  type PluginPackageInventory,
} from '../../admission/cache/contract.ts';
import type { PluginPackageGenerationCache } from '../../admission/cache/generation-cache.ts';
import { reservePluginPackageCache } from '../../admission/cache/quota/capacity.ts';
import { type CacheReadProgram, runCacheReadAsync, runCacheReadSync } from '../../admission/cache/reads/program.ts';
import {
  admitInstalledPackageInventoryAsync,
  requireInstalledPackageInventoryDigest,
} from '../../admission/cache/storage/installed-inventory.ts';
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
  cache: Pick<PluginPackageRuntimeCache, 'generations' | 'collectAsync' | 'publishStaged'>,
  pluginsDir: string,
  candidate: CacheCandidate,
): Promise<CachePreflight> {
  const { candidateDigest: digest, artifacts } = candidate;
  const { generations } = cache;
  requirePluginPackageCodeAllowed(digest);
  const cacheRoot = await generations.inspectCacheRootAsync();
  await cache.collectAsync();
  const candidateCached = await generations.hasVerifiedAsync(digest, artifacts);
  const room = { ...candidate, cacheRoot, pluginsRoot: pluginsDir, candidateCached };
  const reservation = await reservePluginPackageCache(room);
  return {
    async materialize(staging) {
      const sizes = await runCacheReadAsync(stagedPluginArtifactSizesSteps(staging));
      const captured = Array.from(sizes, ([name, byteLength]) => ({
        path: name,
        byteLength,
        fileSha256: artifacts.get(name) ?? '',
      }));
      const { file } = reservation;
      const lease = await cache.publishStaged(staging, captured, { digest, file });
      try {
        const { directory } = lease;
        const [root, id] = [path.dirname(directory), idAt(directory)];
        await admitInstalledPackageInventoryAsync(root, id, directory, digest, artifacts, true, pluginsDir);
      } finally {
        lease.release();
      }
    },
    release: () => reservation.releaseAsync(),
  };
}

function* rollbackSteps(
  generations: PluginPackageGenerationCache,
  pluginsDir: string,
  target: string,
): CacheReadProgram<PluginPackageInventory> {
  if (!PLUGIN_STAGING_RE.test(path.relative(pluginsDir, target))) {
    throw new PluginPackageCacheError('rollback directory is outside the installed set');
  }
  const inventory = yield* pluginPackageInventorySteps(target);
  requirePluginPackageCodeAllowed(inventory.digest);
  requireInstalledPackageInventoryDigest(generations.inspectCacheRoot(), idAt(target), inventory.digest);
  return inventory;
}

/** Proves the bytes that a rollback would restore, and keeps them from being reclaimed until the lease is released. */
export function holdRuntimeRollback(...rollback: Parameters<typeof rollbackSteps>): GenerationLease {
  const [generations, , target] = rollback;
  const { digest, artifacts } = runCacheReadSync(rollbackSteps(...rollback));
  // It ran until a moment ago, so it is there as a rule, and its lease proves it.
  const cached = generations.leaseCaptured(digest, artifacts);
  if (cached) return cached;
  generations.prepare(target, digest, artifacts, { verifyTypedGraph: true }, undefined, true);
  return generations.lease(digest);
}

/** The same in short steps. Null when its generation has gone. */
export async function holdRuntimeRollbackAhead(
  ...rollback: Parameters<typeof rollbackSteps>
): Promise<GenerationLease | null> {
  const { digest, artifacts } = await runCacheReadAsync(rollbackSteps(...rollback));
  return await rollback[0].leaseCapturedAsync(digest, artifacts);
}

function idAt(directory: string): string {
  return String(parsePluginManifestJson(manifestBytesAt(directory))['id']);
}
