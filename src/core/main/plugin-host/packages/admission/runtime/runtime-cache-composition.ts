/*
 * Builds the generation cache in the same way for the host and for the publishing thread, so that
 * both apply the same checks. The verifiers of the root, of a generation's tree and of its
 * admission are passed twice: as blocking functions, and as asynchronous ones that also take an
 * abort signal. Both sets must stay in step when a check changes. The launcher is handed on as a
 * function and asked at each verification, so its path need not be known when the cache is built.
 */
import { endObservationTurn } from '../../../../platform/paths/observations.ts';
import { type GenerationCacheOptions, PluginPackageGenerationCache } from '../cache/generation-cache.ts';
import {
  verifyPluginPackageCacheWindowsAdmission,
  verifyPluginPackageCacheWindowsAdmissionAsync,
  verifyPluginPackageCacheWindowsRoot,
  verifyPluginPackageCacheWindowsRootAsync,
  verifyPluginPackageCacheWindowsTree,
  verifyPluginPackageCacheWindowsTreeAsync,
} from '../cache/protection/cache-windows-acl.ts';
import { PluginGenerationProtection } from '../cache/protection/generation-protection.ts';

/** The generation cache with the checks and the protection of this platform. `launcher` is asked only on Windows. */
export function createRuntimeGenerationCache(
  cacheRoot: () => string,
  pluginsRoot: () => string,
  launcher: () => string,
  options?: GenerationCacheOptions,
): PluginPackageGenerationCache {
  return new PluginPackageGenerationCache(
    cacheRoot,
    pluginsRoot,
    (root) => verifyPluginPackageCacheWindowsRoot(root, launcher()),
    (directory, initialize) => verifyPluginPackageCacheWindowsTree(directory, launcher(), initialize),
    (root, directory) => verifyPluginPackageCacheWindowsAdmission(root, directory, launcher()),
    {
      root: (root, signal) => verifyPluginPackageCacheWindowsRootAsync(root, launcher(), signal),
      tree: (directory, initialize, signal) =>
        verifyPluginPackageCacheWindowsTreeAsync(directory, launcher(), initialize, signal),
      admission: (root, directory, signal) =>
        verifyPluginPackageCacheWindowsAdmissionAsync(root, directory, launcher(), signal),
    },
    new PluginGenerationProtection(launcher, endObservationTurn),
    options,
  );
}
