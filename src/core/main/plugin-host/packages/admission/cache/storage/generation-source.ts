/*
 * Checks a plugin package's source tree against an inventory and a package digest. Both functions
 * validate the inventory first, then go through the tree, and end by deriving the digest from the
 * observed sizes and the listed artifacts. One hands back the rows it read. The other gets only
 * sizes, so it visits the tree again when the typed graph must be checked.
 */
import { PLUGIN_MANIFEST_MAX_BYTES } from '#contracts/plugin-api/contracts/identity.ts';
import { PLUGIN_MANIFEST_FILE } from '#contracts/plugin-api/packages/artifacts/references.ts';
import { validateSnapshotGraph } from '../content/artifact-graph.ts';
import { provenPackageDigest, rowSizes } from '../content/digest.ts';
import type { ArtifactHashes, CacheLimits, PackageRow } from '../contract.ts';
import { validateInventory } from '../reads/cache-read-budget.ts';
import { digestChanged } from '../reads/descriptor-read.ts';
import { inspectTree, readTree, verifyTree } from '../reads/tree-walk.ts';

/** Reads and proves a whole package. Publication writes these very bytes, and never reads the source again. */
export function captureGenerationSource(
  source: string,
  digest: string,
  artifacts: ArtifactHashes,
  limits: CacheLimits = {},
): PackageRow[] {
  validateInventory(artifacts, digest, limits);
  const rows = readTree(source, artifacts, false, limits);
  if (limits.verifyTypedGraph === true) validateSnapshotGraph(rows);
  if (provenPackageDigest(rowSizes(rows), artifacts) !== digest) throw digestChanged(false);
  return rows;
}

/** Proves a package without keeping its bytes. */
export function proveGenerationSource(
  source: string,
  digest: string,
  artifacts: ArtifactHashes,
  limits: CacheLimits = {},
): void {
  validateInventory(artifacts, digest, limits);
  const { sizes } = verifyTree(source, artifacts, false, limits);
  if (limits.verifyTypedGraph === true) {
    // The pass above left no file contents, so this one selects the manifest alone, under its own
    // size limit. The graph check takes the other files' sizes from the first pass.
    const selection = new Map([[PLUGIN_MANIFEST_FILE, PLUGIN_MANIFEST_MAX_BYTES]]);
    validateSnapshotGraph(inspectTree(source, artifacts, false, limits, { selection }), sizes);
  }
  if (provenPackageDigest(sizes, artifacts) !== digest) throw digestChanged(false);
}
