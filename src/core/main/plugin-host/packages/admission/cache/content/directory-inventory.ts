/** What a directory on disk holds. Others may change it meanwhile: the cache proves every byte again itself. */
import { createHash } from 'node:crypto';
import { type BigIntStats, readdirSync } from 'node:fs';
import path from 'node:path';

import { isPortableArtifactName, packageArtifactAlias } from '#contracts/plugin-api/packages/artifacts/inventory.ts';
import { readRegularFileBoundedSync } from '../../../../../filesystem/reads/bounded-read.ts';
import type { ArchiveLimits } from '../../../../../platform/zip/contract.ts';
import { type ArtifactHashRow, PluginArtifactGraphError, type PluginPackageInventory } from '../contract.ts';
import { PLUGIN_ARCHIVE_LIMITS } from '../limits.ts';
import { packageArtifactFingerprint } from '../reads/entries.ts';
import { statusOf } from '../reads/file-steps.ts';
import { pluginPackageInventoryFromArtifactHashes } from './digest.ts';
import { knownHash, rememberHash } from './known-hashes.ts';

export type PackageLimits = Pick<ArchiveLimits, 'maxEntries' | 'maxUncompressedBytes'>;

/** The size of each file of a package that was just staged, where nothing may have a second name. */
export function stagedPluginArtifactSizes(directory: string): Map<string, number> {
  const files = survey(directory, PLUGIN_ARCHIVE_LIMITS, (status) => status.nlink === 1n);
  return new Map(Array.from(files, ([relative, status]) => [relative, Number(status.size)]));
}

/** Hashes every file. One with a second name, as backup tools give them, is taken: only its bytes count. */
export function pluginPackageInventoryFromDirectory(
  directory: string,
  limits: PackageLimits = PLUGIN_ARCHIVE_LIMITS,
): PluginPackageInventory {
  const files = survey(directory, limits, () => true);
  return pluginPackageInventoryFromArtifactHashes(
    Array.from(files, ([relative, status]) => hashedFile(directory, relative, status)),
  );
}

function hashedFile(directory: string, relative: string, status: BigIntStats): ArtifactHashRow {
  const size = Number(status.size);
  const known = knownHash(status);
  if (known !== undefined) return { path: relative, byteLength: size, fileSha256: known };
  const file = path.join(directory, relative);
  const readAt = Date.now();
  const bytes = readRegularFileBoundedSync(file, size);
  const fileSha256 = createHash('sha256').update(bytes).digest('hex');
  const after = statusOf(file);
  if (packageArtifactFingerprint(after) === packageArtifactFingerprint(status)) rememberHash(after, fileSha256, readAt);
  return { path: relative, byteLength: bytes.length, fileSha256 };
}

export function pluginPackageDigestFromDirectory(directory: string, limits?: PackageLimits): string {
  return pluginPackageInventoryFromDirectory(directory, limits).digest;
}

function survey(
  root: string,
  limits: PackageLimits,
  accepts: (file: BigIntStats) => boolean,
): Map<string, BigIntStats> {
  const files = new Map<string, BigIntStats>();
  const aliases = new Set<string>();
  let total = 0;
  const visit = (prefix: string): void => {
    for (const entry of readdirSync(path.join(root, prefix), { withFileTypes: true })) {
      const relative = prefix + entry.name;
      const alias = packageArtifactAlias(relative);
      if (aliases.has(alias) || aliases.size >= limits.maxEntries || !isPortableArtifactName(relative)) {
        throw new PluginArtifactGraphError(`invalid or excessive entry: ${relative}`);
      }
      aliases.add(alias);
      const status = statusOf(path.join(root, relative));
      if (entry.isDirectory() && status.isDirectory()) {
        visit(`${relative}/`);
      } else if (entry.isFile() && status.isFile() && accepts(status)) {
        total += Number(status.size);
        if (total > limits.maxUncompressedBytes) throw new PluginArtifactGraphError('package byte budget');
        files.set(relative, status);
      } else {
        throw new PluginArtifactGraphError(`non-regular entry: ${relative}`);
      }
    }
  };
  visit('');
  return files;
}
