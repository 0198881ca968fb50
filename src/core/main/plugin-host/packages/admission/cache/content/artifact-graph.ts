/** Whether a package's files are exactly those that its manifest names, within the budgets of their kinds. */
import {
  isPortableArtifactName,
  packageArtifactAlias,
  type PackageArtifactKind,
} from '#contracts/plugin-api/packages/artifacts/inventory.ts';
import { projectPluginArtifactKinds } from '#contracts/plugin-api/packages/artifacts/references.ts';
import { PLUGIN_ASSET_TEXT_LIMITS } from '#contracts/plugin-api/packages/limits.ts';
import { parsePluginManifestJson } from '#contracts/plugin-api/packages/manifest-json.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { PluginArtifactGraphError, PluginPackageCacheError, type PackageRow } from '../contract.ts';
import { PLUGIN_ARCHIVE_LIMITS, PLUGIN_EXECUTABLE_MAX_BYTES } from '../limits.ts';
import { isByteCount, rowSizes } from './digest.ts';

/**
 * The element type includes undefined so that the result of `kinds.get` can be looked up directly;
 * a file without a kind is not executable.
 */
const EXECUTABLE_KINDS: ReadonlySet<PackageArtifactKind | undefined> = new Set([
  'main-worker',
  'worker-feature',
  'compute-worker',
  'visual-sandbox',
  'host-codec',
] as const);

/**
 * The sizes are validated first, so the sums below work with real byte counts under distinct
 * names.
 */
export function validatePluginArtifactGraph(manifest: unknown, sizes: ReadonlyMap<string, number>): void {
  validateSizes(sizes);
  let kinds: Map<string, PackageArtifactKind>;
  try {
    // Refuses, among others, a file that the manifest doesn't refer to. The error is wrapped so
    // that callers meet a single type, with the original as its cause.
    kinds = projectPluginArtifactKinds(manifest, sizes.keys());
  } catch (error) {
    throw new PluginArtifactGraphError(failureText(error), { cause: error });
  }
  let executableBytes = 0;
  for (const [name, size] of sizes) {
    const kind = kinds.get(name);
    // A worker feature has a limit for each file, and its bytes still count towards the shared
    // executable budget below.
    if (kind === 'worker-feature' && size > PLUGIN_ASSET_TEXT_LIMITS.maxBytes) {
      throw new PluginArtifactGraphError('Worker feature artifact byte budget');
    }
    if (EXECUTABLE_KINDS.has(kind)) executableBytes += size;
    // The budget itself is allowed; one byte more is refused.
    if (executableBytes > PLUGIN_EXECUTABLE_MAX_BYTES) {
      throw new PluginArtifactGraphError('Worker/visual executable budget');
    }
  }
}

/**
 * Names are compared by alias, so `main.js` and `MAIN.js` can't both be in a package: on a disk
 * that ignores case, one would overwrite the other.
 */
function validateSizes(sizes: ReadonlyMap<string, number>): void {
  if (sizes.size > PLUGIN_ARCHIVE_LIMITS.maxEntries) throw new PluginArtifactGraphError('package entry budget');
  const aliases = new Set<string>();
  let total = 0;
  for (const [name, size] of sizes) {
    const alias = packageArtifactAlias(name);
    // The size is tested before it is added, as a NaN would make every later comparison with the
    // budget false.
    if (aliases.has(alias) || !isByteCount(size) || !isPortableArtifactName(name)) {
      throw new PluginArtifactGraphError(`invalid inventory row: ${name}`);
    }
    aliases.add(alias);
    total += size;
    if (total > PLUGIN_ARCHIVE_LIMITS.maxUncompressedBytes) throw new PluginArtifactGraphError('package byte budget');
  }
}

/** {@link validatePluginArtifactGraph} for a whole package in memory. */
export function validateSnapshotGraph(rows: readonly PackageRow[], sizes = rowSizes(rows)): void {
  // The manifest is taken from the same rows that are judged, so it can't differ from the copied
  // files.
  const manifest = rows.find((row) => row.relative === 'plugin.json');
  if (manifest === undefined) throw new PluginPackageCacheError('package manifest is absent');
  try {
    validatePluginArtifactGraph(parsePluginManifestJson(manifest.bytes), sizes);
  } catch (error) {
    throw new PluginPackageCacheError(`typed artifact graph rejected the copied snapshot: ${failureText(error)}`, {
      cause: error,
    });
  }
}
