/** What a directory on disk holds. Others may change it meanwhile: the cache proves every byte again itself. */
import { createHash } from 'node:crypto';
import { type BigIntStats, readdirSync } from 'node:fs';
import path from 'node:path';

import { isPortableArtifactName, packageArtifactAlias } from '#contracts/plugin-api/packages/artifacts/inventory.ts';
import { readRegularFileBoundedSync } from '../../../../../filesystem/reads/bounded-read.ts';
import type { ArchiveLimits } from '../../../../../platform/zip/contract.ts';
import { type ArtifactHashRow, PluginArtifactGraphError, type PluginPackageInventory } from '../contract.ts';
import { PLUGIN_ARCHIVE_LIMITS, WALK_PAUSE_ENTRIES } from '../limits.ts';
import { packageArtifactFingerprint } from '../reads/entries.ts';
import { statusOf } from '../reads/file-steps.ts';
import { type CacheReadProgram, pause, runCacheReadSync } from '../reads/program.ts';
import { pluginPackageInventoryFromArtifactHashes } from './digest.ts';
import { knownHash, rememberHash } from './known-hashes.ts';

export type PackageLimits = Pick<ArchiveLimits, 'maxEntries' | 'maxUncompressedBytes'>;

/** The size of each file of a package that was just staged, where nothing may have a second name. */
export function* stagedPluginArtifactSizesSteps(directory: string): CacheReadProgram<Map<string, number>> {
  // A second name would let the file be changed from outside the directory, so one link is the
  // most that is accepted.
  const files = yield* survey(directory, PLUGIN_ARCHIVE_LIMITS, (status) => status.nlink === 1n);
  return new Map(Array.from(files, ([relative, status]) => [relative, Number(status.size)]));
}

export function stagedPluginArtifactSizes(directory: string): Map<string, number> {
  return runCacheReadSync(stagedPluginArtifactSizesSteps(directory));
}

/** Hashes every file. One with a second name, as backup tools give them, is taken: only its bytes count. */
export function* pluginPackageInventorySteps(
  directory: string,
  limits: PackageLimits = PLUGIN_ARCHIVE_LIMITS,
): CacheReadProgram<PluginPackageInventory> {
  // Accepting every status lifts only the rule on second names: `survey` still refuses links and
  // whatever else is not a regular file.
  const files = yield* survey(directory, limits, () => true);
  const rows: ArtifactHashRow[] = [];
  for (const [relative, status] of files) {
    // Pauses before the first file and then after every WALK_PAUSE_ENTRIES rows, so that a driver
    // which doesn't block gets control between files.
    if (rows.length % WALK_PAUSE_ENTRIES === 0) yield* pause();
    rows.push(hashedFile(directory, relative, status));
  }
  yield* pause();
  return pluginPackageInventoryFromArtifactHashes(rows);
}

export function pluginPackageInventoryFromDirectory(directory: string, limits?: PackageLimits): PluginPackageInventory {
  return runCacheReadSync(pluginPackageInventorySteps(directory, limits));
}

/**
 * `status` is what the survey saw. When a hash is known for exactly that state, the file isn't
 * opened at all.
 */
function hashedFile(directory: string, relative: string, status: BigIntStats): ArtifactHashRow {
  const size = Number(status.size);
  const known = knownHash(status);
  if (known !== undefined) return { path: relative, byteLength: size, fileSha256: known };
  const file = path.join(directory, relative);
  // Taken before the read: `rememberHash` drops a hash whose file changed too shortly before this
  // moment, and a later time would weaken that test.
  const readAt = Date.now();
  const bytes = readRegularFileBoundedSync(file, size);
  const fileSha256 = createHash('sha256').update(bytes).digest('hex');
  const after = statusOf(file);
  // The hash is kept for later only if the file looks the same after the read as it did in the
  // survey. If not, the row still tells what was read, with the length of those bytes and not the
  // surveyed size.
  if (packageArtifactFingerprint(after) === packageArtifactFingerprint(status)) rememberHash(after, fileSha256, readAt);
  return { path: relative, byteLength: bytes.length, fileSha256 };
}

export function pluginPackageDigestFromDirectory(directory: string, limits?: PackageLimits): string {
  return pluginPackageInventoryFromDirectory(directory, limits).digest;
}

/**
 * Walks depth first and returns each file's status by its path with forward slashes. The first
 * entry that breaks a rule ends the whole walk, so a caller gets a complete map or an error.
 */
function* survey(
  root: string,
  limits: PackageLimits,
  accepts: (file: BigIntStats) => boolean,
): CacheReadProgram<Map<string, BigIntStats>> {
  const files = new Map<string, BigIntStats>();
  // Holds directories as well as files, so `maxEntries` bounds both: a package of "main.js" and
  // "a/b/note" counts as 4, with "a" and "a/b".
  const aliases = new Set<string>();
  let total = 0;
  function* visit(prefix: string): CacheReadProgram {
    for (const entry of readdirSync(path.join(root, prefix), { withFileTypes: true })) {
      const relative = prefix + entry.name;
      const alias = packageArtifactAlias(relative);
      // Runs before the alias is added, so exactly `maxEntries` entries pass and the next one
      // throws.
      if (aliases.has(alias) || aliases.size >= limits.maxEntries || !isPortableArtifactName(relative)) {
        throw new PluginArtifactGraphError(`invalid or excessive entry: ${relative}`);
      }
      aliases.add(alias);
      if (aliases.size % WALK_PAUSE_ENTRIES === 0) yield* pause();
      const status = statusOf(path.join(root, relative));
      // The listing and the later status must agree on the kind. An entry that was swapped between
      // the two, or a link, which the listing calls neither file nor directory, ends in the last
      // branch.
      if (entry.isDirectory() && status.isDirectory()) {
        yield* visit(`${relative}/`);
      } else if (entry.isFile() && status.isFile() && accepts(status)) {
        // Counted from the status, before any file is read, so a package over the budget is
        // refused without hashing. A total equal to the limit passes.
        total += Number(status.size);
        if (total > limits.maxUncompressedBytes) throw new PluginArtifactGraphError('package byte budget');
        files.set(relative, status);
      } else {
        throw new PluginArtifactGraphError(`non-regular entry: ${relative}`);
      }
    }
  }
  yield* visit('');
  return files;
}
