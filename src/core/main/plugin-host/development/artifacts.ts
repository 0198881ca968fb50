/** The digest by which a session file says what was built. The author's tool computes the same. */
import { createHash } from 'node:crypto';
import type { PluginDevSessionDescriptor } from '#contracts/plugin-api/development/session.ts';
import { isPluginRelativePath } from '#contracts/plugin-api/packages/paths.ts';
import { pluginPackageInventoryFromDirectory } from '../packages/admission/cache/content/directory-inventory.ts';

/**
 * Left out of the digest: `verifyPluginDevelopmentArtifacts` drops it from the rows, and a row
 * that names it is refused.
 */
const INVENTORY_FILE = 'package-inventory.json';

export interface PluginArtifactRow {
  readonly path: string;
  readonly sha256: string;
}

function isRow(row: PluginArtifactRow | null): boolean {
  if (!isPluginRelativePath(row?.path) || row.path.includes('\\') || row.path === INVENTORY_FILE) return false;
  return typeof row.sha256 === 'string' && /^[0-9a-f]{64}$/.test(row.sha256);
}

export function pluginArtifactInventoryDigest(rows: readonly PluginArtifactRow[]): string {
  // Fewer distinct paths than rows means that a path occurs twice.
  if (!Array.isArray(rows) || !rows.every(isRow) || new Set(rows.map(({ path }) => path)).size < rows.length) {
    throw new Error('plugin_artifact_inventory_invalid');
  }
  // Paths compare by code unit, not by locale, so "B.js" comes before "a.js" on every machine. The
  // comparison needs no result for equal paths, since duplicates were refused above.
  const lines = rows
    .toSorted((one, other) => (one.path < other.path ? -1 : 1))
    .map(({ path, sha256 }) => `${sha256}  ${path}\n`);
  return `sha256:${createHash('sha256').update(lines.join('')).digest('hex')}`;
}

/** Answers the package digest of a folder that holds exactly what the descriptor announces. */
export function verifyPluginDevelopmentArtifacts(
  directory: string,
  descriptor: Pick<PluginDevSessionDescriptor, 'digest'>,
): string {
  // Two digests are in play: this one identifies the package and is the answer, while the one
  // compared below is computed from the rows without the inventory file.
  const { artifacts, digest } = pluginPackageInventoryFromDirectory(directory);
  const rows = Array.from(artifacts, ([path, sha256]) => ({ path, sha256 })).filter(
    ({ path }) => path !== INVENTORY_FILE,
  );
  if (pluginArtifactInventoryDigest(rows) !== descriptor.digest) throw new Error('plugin_dev_artifact_digest_refused');
  return digest;
}
