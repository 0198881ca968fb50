/** What a directory on disk holds. Others may change it meanwhile: the cache proves every byte again itself. */
import { createHash } from 'node:crypto';
import { lstatSync, readdirSync, type Stats } from 'node:fs';
import path from 'node:path';

import { isPortableArtifactName, packageArtifactAlias } from '#contracts/plugin-api/packages/artifacts/inventory.ts';
import { readRegularFileBoundedSync } from '../../../../../filesystem/reads/bounded-read.ts';
import type { ArchiveLimits } from '../../../../../platform/zip/contract.ts';
import { PluginArtifactGraphError, type PluginPackageInventory } from '../contract.ts';
import { PLUGIN_ARCHIVE_LIMITS } from '../limits.ts';
import { pluginPackageInventoryFromArtifactHashes } from './digest.ts';

export type PackageLimits = Pick<ArchiveLimits, 'maxEntries' | 'maxUncompressedBytes'>;

/** The size of each file of a package that was just staged, where nothing may have a second name. */
export function stagedPluginArtifactSizes(directory: string): Map<string, number> {
  return surveySizes(directory, PLUGIN_ARCHIVE_LIMITS, (status) => status.nlink === 1);
}

/** Hashes every file. One with a second name, as backup tools give them, is taken: only its bytes count. */
export function pluginPackageInventoryFromDirectory(
  directory: string,
  limits: PackageLimits = PLUGIN_ARCHIVE_LIMITS,
): PluginPackageInventory {
  const sizes = surveySizes(directory, limits, () => true);
  return pluginPackageInventoryFromArtifactHashes(
    Array.from(sizes, ([relative, size]) => {
      const bytes = readRegularFileBoundedSync(path.join(directory, relative), size);
      return { path: relative, byteLength: bytes.length, fileSha256: createHash('sha256').update(bytes).digest('hex') };
    }),
  );
}

export function pluginPackageDigestFromDirectory(directory: string, limits?: PackageLimits): string {
  return pluginPackageInventoryFromDirectory(directory, limits).digest;
}

function surveySizes(root: string, limits: PackageLimits, accepts: (file: Stats) => boolean): Map<string, number> {
  const sizes = new Map<string, number>();
  const aliases = new Set<string>();
  let total = 0;
  const survey = (prefix: string): void => {
    for (const entry of readdirSync(path.join(root, prefix), { withFileTypes: true })) {
      const relative = prefix + entry.name;
      const alias = packageArtifactAlias(relative);
      if (aliases.has(alias) || aliases.size >= limits.maxEntries || !isPortableArtifactName(relative)) {
        throw new PluginArtifactGraphError(`invalid or excessive entry: ${relative}`);
      }
      aliases.add(alias);
      const status = lstatSync(path.join(root, relative));
      if (entry.isDirectory() && status.isDirectory()) {
        survey(`${relative}/`);
      } else if (entry.isFile() && status.isFile() && accepts(status)) {
        total += status.size;
        if (total > limits.maxUncompressedBytes) throw new PluginArtifactGraphError('package byte budget');
        sizes.set(relative, status.size);
      } else {
        throw new PluginArtifactGraphError(`non-regular entry: ${relative}`);
      }
    }
  };
  survey('');
  return sizes;
}
