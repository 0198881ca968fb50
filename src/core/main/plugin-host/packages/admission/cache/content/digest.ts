/** A package's identity: one SHA-256 over the paths, sizes and hashes of all its files. */
import { createHash } from 'node:crypto';

import {
  isPackageArtifactDigest,
  isPackageArtifactPath,
  packageArtifactAlias,
} from '#contracts/plugin-api/packages/artifacts/inventory.ts';
import type { ArtifactHashes, ArtifactHashRow, PackageRow, PluginPackageInventory } from '../contract.ts';

/**
 * Goes into the hash before any row, so a package digest differs from a plain SHA-256 over the
 * same rows. A change here changes the digest of every package, and with it the names of the
 * generations in the cache.
 */
const DIGEST_DOMAIN = 'vorn-package-v1\0';

export function isPackageDigest(value: unknown): value is string {
  return typeof value === 'string' && /^sha256:[0-9a-f]{64}$/.test(value);
}

/**
 * Zero passes, and so does `most` itself. NaN, fractions and negative numbers fail, which is what
 * lets `digestArtifactHashes` hand the size to BigInt and to an unsigned field.
 */
export function isByteCount(value: unknown, most = Number.MAX_SAFE_INTEGER): value is number {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= 0 && value <= most;
}

export function totalBytes(rows: readonly { readonly bytes: Uint8Array }[]): number {
  return rows.reduce((sum, { bytes }) => sum + bytes.length, 0);
}

/**
 * The rows may come in any order, as they are sorted first. An empty list is no error: it gives
 * the digest of the domain alone.
 */
export function digestArtifactHashes(rows: readonly ArtifactHashRow<Uint8Array>[]): string {
  const hash = createHash('sha256').update(DIGEST_DOMAIN);
  // Compares UTF-8 bytes, not JavaScript strings: U+FF5E sorts before U+10000 here, while the
  // default string order puts it after. Another order would give the same files another digest.
  const sorted = rows.map((row) => ({ row, name: Buffer.from(row.path) })).toSorted((a, b) => a.name.compare(b.name));
  const aliases = new Set<string>();
  for (const { row, name } of sorted) {
    if (!isPackageArtifactPath(row.path) || !isByteCount(row.byteLength)) {
      throw new Error('package_artifact_path_or_size_invalid');
    }
    // Two rows with one alias are refused, and so is the same path given twice.
    const alias = packageArtifactAlias(row.path);
    if (aliases.has(alias)) throw new Error('package_artifact_path_collision');
    aliases.add(alias);
    // Each row is framed: 4 bytes of path length, the path, 8 bytes of file size, then the hash.
    // For "a/b/note" with 4 bytes of content that is 8, the 8 path bytes, 4, and the hash. The
    // length shows where the path ends, so no two lists of rows run together into the same input.
    const sizes = Buffer.alloc(12);
    sizes.writeUInt32BE(name.length, 0);
    sizes.writeBigUInt64BE(BigInt(row.byteLength), 4);
    hash.update(sizes.subarray(0, 4)).update(name).update(sizes.subarray(4)).update(row.fileSha256);
  }
  return `sha256:${hash.digest('hex')}`;
}

export function pluginPackageInventoryFromArtifactHashes(rows: readonly ArtifactHashRow[]): PluginPackageInventory {
  // Checked before the hex is decoded, because `Buffer.from` stops at the first bad digit without
  // an error and would hash a shorter value.
  if (!rows.every((row) => isPackageArtifactDigest(row.fileSha256))) throw new Error('package_artifact_digest_invalid');
  return {
    digest: digestArtifactHashes(rows.map((row) => ({ ...row, fileSha256: Buffer.from(row.fileSha256, 'hex') }))),
    artifacts: new Map(rows.map((row) => [row.path, row.fileSha256])),
  };
}

export function pluginPackageDigest(files: readonly { readonly path: string; readonly bytes: Uint8Array }[]): string {
  return digestArtifactHashes(
    files.map(({ path, bytes }) => ({
      path,
      byteLength: bytes.length,
      fileSha256: createHash('sha256').update(bytes).digest(),
    })),
  );
}

/** The package digest of files that a walk has proven against their inventory already, so that none is hashed again. */
export function provenPackageDigest(sizes: ReadonlyMap<string, number>, artifacts: ArtifactHashes): string {
  // The rows follow `sizes`: a hash whose path has no size there doesn't enter the digest.
  const rows = Array.from(sizes, ([path, byteLength]) => ({ path, byteLength, fileSha256: artifacts.get(path) ?? '' }));
  return pluginPackageInventoryFromArtifactHashes(rows).digest;
}

export function rowSizes(rows: readonly PackageRow[]): Map<string, number> {
  return new Map(rows.map(({ relative, bytes }) => [relative, bytes.length]));
}

/** The inventory's own spelling of a path. Where disks ignore letter case, so does this. */
export function inventoryName(
  artifacts: ReadonlyMap<string, unknown>,
  relative: string,
  platform: NodeJS.Platform = process.platform,
): string | null {
  // An exact match wins on every platform, before any alias is compared.
  if (artifacts.has(relative)) return relative;
  if (platform !== 'win32' && platform !== 'darwin') return null;
  const alias = packageArtifactAlias(relative);
  return artifacts.keys().find((name) => packageArtifactAlias(name) === alias) ?? null;
}
