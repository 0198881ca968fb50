import { validateSnapshotGraph } from '../content/artifact-graph.ts';
import { provenPackageDigest, rowSizes } from '../content/digest.ts';
import type { ArtifactHashes, CacheLimits, PackageRow } from '../contract.ts';
import { validateInventory } from '../reads/cache-read-budget.ts';
import { digestChanged } from '../reads/descriptor-read.ts';
import { readTree } from '../reads/tree-walk.ts';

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
