/**
 * An installed package has no signed inventory. In its place, a generation may be served for a plugin only when it
 * was admitted as that plugin's first one or as a candidate of an install.
 */
import { readdirSync } from 'node:fs';
import path from 'node:path';

import { PLUGIN_MANIFEST_MAX_BYTES } from '#contracts/plugin-api/contracts/identity.ts';
import {
  PLUGIN_MANIFEST_FILE,
  projectPluginArtifactKinds,
} from '#contracts/plugin-api/packages/artifacts/references.ts';
import { parsePluginManifestJson } from '#contracts/plugin-api/packages/manifest-json.ts';
import { noneIfMissing } from '../../../../../filesystem/file-errors.ts';
import { validatePluginArtifactGraph } from '../content/artifact-graph.ts';
import { provenPackageDigest } from '../content/digest.ts';
import { pluginPackageDigestFromDirectory } from '../content/directory-inventory.ts';
import { PluginPackageCacheError, type ArtifactHashes } from '../contract.ts';
import { MAX_GENERATIONS, MAX_RECORD_BYTES } from '../limits.ts';
import { retryWhilePackageCacheBusy, withPluginPackageQuotaGate } from '../quota/transaction.ts';
import { statusIfPresent } from '../reads/file-steps.ts';
import { type CacheReadProgram, pause, runCacheReadAsync, runCacheReadSync } from '../reads/program.ts';
import { inspectTreeSteps } from '../reads/tree-walk.ts';
import {
  checkedGeneration,
  installedGeneration,
  installedInventoryStore,
  installedInventoryText,
  readInstalledInventory,
  type InstalledGeneration,
  type InstalledInventory,
} from './installed-inventory-document.ts';
import { generationDirectory, installedInventoryPath, isRetiredPluginName } from './layout.ts';

const NOT_ADMITTED = 'installed generation has no persisted inventory';

/**
 * Fails unless the plugin has no inventory yet, or one that lists the digest. The file is only ever replaced whole,
 * so reading it needs no lock, and instances that start together don't stand in each other's way.
 */
export function requireInstalledPackageInventoryDigest(cacheRoot: string, id: string, digest: string): void {
  const inventory = readInstalledInventory(installedInventoryPath(cacheRoot, id), id);
  if (inventory?.generations.every((row) => row.packageDigest !== digest)) {
    throw new PluginPackageCacheError(NOT_ADMITTED);
  }
}

/**
 * Records the published generation in `directory`, or checks it against its record. Only a candidate may add a row
 * to an inventory that exists.
 */
export function admitInstalledPackageInventory(
  cacheRoot: string,
  id: string,
  directory: string,
  digest: string,
  artifacts: ArtifactHashes,
  candidate?: boolean,
  pluginsRoot?: string,
): void {
  const expected = runCacheReadSync(snapshotGeneration(id, directory, digest, artifacts));
  recordGeneration(cacheRoot, id, expected, candidate, pluginsRoot);
}

/** The same without holding up the host, however many files there are and however busy the cache is. */
export async function admitInstalledPackageInventoryAsync(
  ...[cacheRoot, id, directory, digest, artifacts, candidate, pluginsRoot]: Parameters<
    typeof admitInstalledPackageInventory
  >
): Promise<void> {
  const expected = await runCacheReadAsync(snapshotGeneration(id, directory, digest, artifacts));
  await retryWhilePackageCacheBusy(() => recordGeneration(cacheRoot, id, expected, candidate, pluginsRoot));
}

function recordGeneration(
  cacheRoot: string,
  id: string,
  expected: InstalledGeneration,
  candidate = false,
  pluginsRoot = path.join(path.dirname(cacheRoot), 'plugins'),
): void {
  const file = installedInventoryPath(cacheRoot, id);
  if (isRecorded(readInstalledInventory(file, id), expected)) return;
  withPluginPackageQuotaGate(cacheRoot, () => {
    const inventory = readInstalledInventory(file, id);
    if (isRecorded(inventory, expected)) return;
    if (inventory !== null && !candidate) throw new PluginPackageCacheError(NOT_ADMITTED);
    const kept = rowsStillNeeded(inventory?.generations ?? [], cacheRoot, pluginsRoot, id);
    if (kept.length >= MAX_GENERATIONS) {
      throw new PluginPackageCacheError('installed inventory generation budget exceeded');
    }
    const text = installedInventoryText(id, [...kept, expected]);
    if (Buffer.byteLength(text) > MAX_RECORD_BYTES) {
      throw new PluginPackageCacheError('installed inventory byte budget exceeded');
    }
    if (!installedInventoryStore(file, id).publishSync(text).ok) {
      throw new PluginPackageCacheError('installed inventory publication refused');
    }
  });
}

function isRecorded(inventory: InstalledInventory | null, expected: InstalledGeneration): boolean {
  const row = inventory?.generations.find(({ packageDigest }) => packageDigest === expected.packageDigest);
  if (row === undefined) return false;
  if (JSON.stringify(row) === JSON.stringify(expected)) return true;
  throw new PluginPackageCacheError('installed inventory differs from published bytes');
}

/** Its callers have just proved every byte of the generation. */
function* snapshotGeneration(
  id: string,
  directory: string,
  digest: string,
  artifacts: ArtifactHashes,
): CacheReadProgram<InstalledGeneration> {
  const sizes = new Map<string, number>();
  const [manifestRow] = yield* inspectTreeSteps(
    directory,
    artifacts,
    true,
    {},
    {
      selection: new Map([[PLUGIN_MANIFEST_FILE, PLUGIN_MANIFEST_MAX_BYTES]]),
      observer: (relative, status) => void sizes.set(relative, Number(status.size)),
    },
  );
  yield* pause();
  if (provenPackageDigest(sizes, artifacts) !== digest) {
    throw new PluginPackageCacheError('installed snapshot digest changed');
  }
  if (manifestRow === undefined) throw new PluginPackageCacheError('installed snapshot manifest is absent');
  const manifest = parsePluginManifestJson(manifestRow.bytes);
  if (manifest.id !== id) throw new PluginPackageCacheError('installed snapshot id changed');
  validatePluginArtifactGraph(manifest, sizes);
  yield* pause();
  const kinds = projectPluginArtifactKinds(manifest, sizes.keys());
  yield* pause();
  const generation = installedGeneration(
    digest,
    Array.from(kinds, ([name, kind]) => [name, { kind, size: sizes.get(name)!, sha256: artifacts.get(name)! }]),
  );
  yield* pause();
  return checkedGeneration(generation);
}

/** A plugin that is switched off holds no generation, yet its version must be able to run after a declined update. */
function rowsStillNeeded(
  rows: readonly InstalledGeneration[],
  cacheRoot: string,
  pluginsRoot: string,
  id: string,
): readonly InstalledGeneration[] {
  const isCached = (row: InstalledGeneration): boolean =>
    statusIfPresent(generationDirectory(cacheRoot, row.packageDigest)) !== undefined;
  if (rows.every(isCached)) return rows;
  let installed: string[];
  try {
    installed = installedVersions(pluginsRoot, id).map((name) =>
      pluginPackageDigestFromDirectory(path.join(pluginsRoot, name)),
    );
  } catch {
    // Which row is the installed version's can't be told now.
    return rows;
  }
  return rows.filter((row) => installed.includes(row.packageDigest) || isCached(row));
}

/** The plugin's own directory and those kept for a rollback. */
function installedVersions(pluginsRoot: string, id: string): string[] {
  try {
    return readdirSync(pluginsRoot).filter(
      (name) => name === id || (name.startsWith(`.${id}-`) && isRetiredPluginName(name)),
    );
  } catch (error) {
    return noneIfMissing(error);
  }
}
