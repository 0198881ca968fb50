/** The inventory of an installed package, straight from its folder. Nobody has signed it. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { PLUGIN_MANIFEST_MAX_BYTES } from '#contracts/plugin-api/contracts/identity.ts';
import { PLUGIN_MANIFEST_FILE } from '#contracts/plugin-api/packages/artifacts/references.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { readRegularFileBoundedSync } from '../../../../filesystem/reads/bounded-read.ts';
import { validatePluginArtifactGraph } from '../cache/content/artifact-graph.ts';
import {
  pluginPackageInventoryFromDirectory,
  pluginPackageInventorySteps,
  stagedPluginArtifactSizes,
  stagedPluginArtifactSizesSteps,
} from '../cache/content/directory-inventory.ts';
import { PluginPackageCacheError, type PluginPackageInventory } from '../cache/contract.ts';
import { PLUGIN_ARCHIVE_LIMITS } from '../cache/limits.ts';
import { type CacheReadProgram, pause, runCacheReadSync } from '../cache/reads/program.ts';
import { type ManifestValidator, packageManifestOf } from '../manifests/package-manifest.ts';
import { type CapturedPackage, PluginPackageRefusedError } from '../records.ts';

/** Throws the sentence for the package's card unless the folder has a valid manifest of that plugin. */
export function readInstalledManifest(source: string, id: string, validate: ManifestValidator): PluginManifest {
  // Stays null when the read fails, whether the file is absent, too large or unreadable.
  let bytes: Buffer | null = null;
  try {
    bytes = readRegularFileBoundedSync(join(source, PLUGIN_MANIFEST_FILE), PLUGIN_MANIFEST_MAX_BYTES);
  } catch {
    // Refused below, like one that does not parse.
  }
  return packageManifestOf(id, bytes, validate, (entry) => existsSync(join(source, entry)));
}

/** Under a valid manifest the files must be those that it names. */
export function* installedPackageSourceSteps(
  source: string,
  id: string,
  validate: ManifestValidator,
): CacheReadProgram<PluginPackageInventory> {
  // A PluginPackageRefusedError from this block ends the comparison but not the read: the folder
  // is then inventoried as it stands, so a package with a refused manifest still has a digest.
  // Other errors end the whole program.
  try {
    const manifest = readInstalledManifest(source, id, validate);
    yield* pause();
    const sizes = yield* stagedPluginArtifactSizesSteps(source);
    yield* pause();
    validatePluginArtifactGraph(manifest, sizes);
    yield* pause();
  } catch (error) {
    if (!(error instanceof PluginPackageRefusedError)) throw error;
  }
  return yield* pluginPackageInventorySteps(source);
}

/**
 * Drives the same steps to their end without giving way at the pauses. The parameters are taken
 * from the generator, so the two signatures cannot drift apart.
 */
export function observeInstalledPackageSource(
  ...[source, id, validate]: Parameters<typeof installedPackageSourceSteps>
): PluginPackageInventory {
  return runCacheReadSync(installedPackageSourceSteps(source, id, validate));
}

/**
 * Hashes and sizes come from two separate passes over the folder. The check before the return
 * takes the inventory once more, so a folder that was altered between the passes, and stayed so,
 * is refused instead of being described by mixed facts.
 */
export function captureInstalledPackageSource(
  source: string,
  id: string,
  validate: ManifestValidator,
): CapturedPackage {
  const { digest, artifacts } = observeInstalledPackageSource(source, id, validate);
  const sizes = stagedPluginArtifactSizes(source);
  // The paths come from the hashed inventory; one that the size pass did not report gets length 0.
  const rows = Array.from(artifacts, ([path, fileSha256]) =>
    Object.freeze({ path, byteLength: sizes.get(path) ?? 0, fileSha256 }),
  );
  // Each call takes a new inventory of the whole folder and compares digests, so it costs far more
  // than a look at file times.
  const assertCurrent = (): void => {
    if (pluginPackageInventoryFromDirectory(source, PLUGIN_ARCHIVE_LIMITS).digest === digest) return;
    throw new PluginPackageCacheError('captured installed source changed');
  };
  assertCurrent();
  return Object.freeze({ signed: false, artifacts: Object.freeze(rows), assertCurrent });
}
