/** The checks of what a caller asks for, before anything is read. */
import {
  isPackageArtifactDigest,
  isPackageArtifactPath,
  packageArtifactAlias,
} from '#contracts/plugin-api/packages/artifacts/inventory.ts';
import { MAX_PLUGIN_FILE_READ } from '#contracts/plugin-api/packages/limits.ts';
import { isByteCount, isPackageDigest } from '../content/digest.ts';
import { PluginPackageCacheError, type ArtifactHashes, type CacheLimits, type KnownGeneration } from '../contract.ts';
import { PACKAGE_ARTIFACT_BATCH_MAX_FILES, PLUGIN_ARCHIVE_LIMITS } from '../limits.ts';

/**
 * What bounds an archive bounds the reads too: the entries limit an inventory, the uncompressed
 * bytes limit the byte ceilings.
 */
const { maxEntries, maxUncompressedBytes } = PLUGIN_ARCHIVE_LIMITS;

/**
 * A caller can lower the ceiling but not raise it; a larger value is refused and not cut down to
 * the maximum.
 */
export function packageReadByteCeiling(ceiling: number = maxUncompressedBytes): number {
  if (!isByteCount(ceiling, maxUncompressedBytes)) throw new PluginPackageCacheError('invalid source byte reservation');
  return ceiling;
}

/**
 * An artifact's own ceiling replaces the default and is not combined with it. The lookup needs the
 * name exactly as the policy spells it.
 */
export function artifactReadCeiling(limits: CacheLimits, relative: string): number {
  return limits.perArtifactMaxBytes?.get(relative) ?? MAX_PLUGIN_FILE_READ;
}

/**
 * An inventory without any artifact is refused like one with too many.
 */
export function validateInventory(artifacts: ArtifactHashes, digest: string, limits: CacheLimits = {}): void {
  packageReadByteCeiling(limits.maxReadBytes);
  if (!isPackageDigest(digest) || artifacts.size < 1 || artifacts.size > maxEntries) {
    throw new PluginPackageCacheError('invalid package digest or inventory size');
  }
  const aliases = new Set<string>();
  for (const [name, hash] of artifacts) {
    if (!isPackageArtifactPath(name) || !isPackageArtifactDigest(hash)) {
      throw new PluginPackageCacheError('invalid inventory row');
    }
    // Names that differ only in case, such as Readme.md and README.md, would be one file on a file
    // system that ignores case, and one would stand in for the other.
    const alias = packageArtifactAlias(name);
    if (aliases.has(alias)) throw new PluginPackageCacheError('case or Unicode path alias');
    aliases.add(alias);
  }
  for (const [name, ceiling] of limits.perArtifactMaxBytes ?? []) {
    // A ceiling for a name outside the inventory would never apply, so it is an error.
    if (!artifacts.has(name) || !isByteCount(ceiling, maxUncompressedBytes)) {
      throw new PluginPackageCacheError('invalid per-artifact policy');
    }
  }
}

/** A checked copy that no caller can change any more. */
export function captureGenerationInventory(
  artifacts: ArtifactHashes,
  digest: string,
  limits: CacheLimits,
): KnownGeneration {
  // Copied first and checked afterwards, so that what was checked is what is kept. The maps need
  // copies of their own because freezing an object doesn't freeze the entries of a map in it.
  const known = Object.freeze({
    artifacts: new Map(artifacts),
    limits: Object.freeze({ ...limits, perArtifactMaxBytes: new Map(limits.perArtifactMaxBytes) }),
  });
  validateInventory(known.artifacts, digest, known.limits);
  return known;
}

export function assertArtifactBudget(maxBytes: number): void {
  if (!isByteCount(maxBytes, maxUncompressedBytes)) {
    throw new PluginPackageCacheError('invalid selected artifact budget');
  }
}

/**
 * The budget holds for each file and not for their sum: three files under a budget of 100 may
 * bring 300 bytes.
 */
export function assertBatchBudget(relatives: readonly string[], maxBytes: number): void {
  if (!isByteCount(maxBytes, MAX_PLUGIN_FILE_READ) || relatives.length > PACKAGE_ARTIFACT_BATCH_MAX_FILES) {
    throw new PluginPackageCacheError('invalid artifact batch budget');
  }
}
