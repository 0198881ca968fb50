/** A manifest with its service wires, through the verified reader. It is trusted whole, or absent. */
import { type BigIntStats, lstatSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { PLUGIN_MANIFEST_MAX_BYTES } from '#contracts/plugin-api/contracts/identity.ts';
import { PLUGIN_MANIFEST_FILE } from '#contracts/plugin-api/packages/artifacts/references.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { safeRelPath } from '#contracts/plugin-api/packages/paths.ts';
import { admitPluginServiceWireAssets } from '#contracts/plugin-api/services/asset-admission.ts';
import { watchedObservation } from '../../../../platform/paths/observations.ts';
import { PACKAGE_ARTIFACT_BATCH_MAX_FILES } from '../cache/limits.ts';
import type { PackageBatchReader, PackageFileReader } from '../records.ts';
import { type ManifestValidator, packageManifestOf } from './package-manifest.ts';

/**
 * Reads a manifest together with the service wire files that it names, and keeps the pair per
 * plugin id in a map that the caller owns. The cached reader has two shortcuts: an unchanged
 * directory observation returns the known manifest at once, and an unchanged signature of file
 * statuses reuses the known record. Otherwise the manifest is validated and its wires are read,
 * singly or in batches. Any failure there gives a null manifest with no wires.
 */
export interface TrustedPluginManifest {
  readonly manifest: PluginManifest | null;
  readonly wires: ReturnType<typeof admitPluginServiceWireAssets>;
}

export interface TrustedManifestEntry extends TrustedPluginManifest {
  /** Changes with the status of the manifest and of every wire's file. */
  readonly signature: string;
  /**
   * Set together with `observedDirectory`, and only for an entry that has a manifest.
   */
  readonly observed?: string;
  readonly observedDirectory?: string;
}

export type TrustedManifestCache = Map<string, TrustedManifestEntry>;

/**
 * An unsafe path stays in the list as null, so that each caller decides: the key falls back to a
 * marker, the batch reader throws.
 */
function wirePathsOf(manifest: PluginManifest | null): (string | null)[] {
  const contracts = (manifest?.services?.provides ?? []).flatMap((provider) => provider.contracts ?? []);
  return contracts.map(({ contract }) => safeRelPath(contract));
}

/** Nothing when the file's status can't be read. */
export function packageFileStatus(dir: string, relative: string): BigIntStats | undefined {
  try {
    // `lstat` does not follow links, so a linked manifest is not a regular file to the check
    // below. The bigint form provides the times in nanoseconds.
    return lstatSync(join(dir, relative), { bigint: true });
  } catch {
    return undefined;
  }
}

export function serviceWireAssetsKey(dir: string, manifest: PluginManifest | null): string {
  const lines: string[] = [];
  for (const path of wirePathsOf(manifest)) {
    // One unsafe path replaces the whole key with a fixed marker, whatever the status of the other
    // files.
    if (path === null) return '\0unkeyed';
    const status = packageFileStatus(dir, path);
    // A file w.json of size 40 with mtime 7, ctime 8 and inode 9 gives "w.json:40:7:8:9"; a
    // missing one gives "w.json:-". Change time and inode also reveal a file that was replaced
    // with its size and mtime kept.
    lines.push(status ? [path, status.size, status.mtimeNs, status.ctimeNs, status.ino].join(':') : `${path}:-`);
  }
  return lines.join('\n');
}

function inBatches(manifest: PluginManifest, readMany: PackageBatchReader): PackageFileReader {
  const paths = [...new Set(wirePathsOf(manifest))];
  if (!paths.every((path) => path !== null)) throw new Error('service_wire_asset_path');
  let batch: ReturnType<PackageBatchReader> = new Map();
  return (relative, maxBytes) => {
    // Holds one window of paths at a time. If the limit were 2, asking for a in [a, b, c] loads a
    // and b, and asking for c replaces them with c alone. Requests in the manifest's order
    // therefore read each file once. A file stored as null counts as loaded and is not tried
    // again.
    if (!batch.has(relative)) {
      const at = paths.indexOf(relative);
      if (at < 0) throw new Error('service_wire_asset_path');
      // The limit of the request that opens the window applies to every file in it.
      batch = readMany(paths.slice(at, at + PACKAGE_ARTIFACT_BATCH_MAX_FILES), maxBytes);
    }
    return batch.get(relative) ?? null;
  };
}

/** Never throws. */
export function readTrustedPluginManifest(
  id: string,
  read: PackageFileReader,
  validate: ManifestValidator,
  readMany?: PackageBatchReader,
  legacyServiceAliases: readonly string[] = [],
): TrustedPluginManifest {
  try {
    const manifest = packageManifestOf(id, read(PLUGIN_MANIFEST_FILE, PLUGIN_MANIFEST_MAX_BYTES), validate);
    const readWire = readMany ? inBatches(manifest, readMany) : read;
    const readAsset = (requested: string, maxBytes: number): Buffer => {
      const relative = safeRelPath(requested);
      if (relative === null) throw new Error('service_wire_asset_path');
      const bytes = readWire(relative, maxBytes);
      // A missing wire is an error here, unlike in the plain readers; the outer catch then drops
      // the manifest too.
      if (!bytes) throw new Error('service_wire_asset_unreadable');
      return bytes;
    };
    const wires = admitPluginServiceWireAssets(manifest, readAsset, { allowBuiltin: true, legacyServiceAliases });
    return { manifest, wires };
  } catch {
    return { manifest: null, wires: new Map() };
  }
}

/** Answers the very same record while nothing has changed: callers compare manifests by identity. */
export function readCachedTrustedPluginManifest(
  id: string,
  directory: () => string,
  cache: TrustedManifestCache,
  read: PackageFileReader,
  validate: ManifestValidator,
  readMany?: PackageBatchReader,
  legacyServiceAliases?: readonly string[],
): PluginManifest | null {
  let dir: string;
  try {
    dir = directory();
  } catch {
    // When the directory can't be resolved, the old entry goes as well, so it can't answer a later
    // call.
    cache.delete(id);
    return null;
  }
  // Taken before any status or read, so a change in the middle leaves the entry with the older
  // observation and the next call looks again.
  const observed = watchedObservation([{ directory: dirname(dir), recursive: true }], 'exact');
  const known = cache.get(id);
  // The directory is compared too, because two folders under one parent share the same watched
  // root.
  if (known?.manifest && known.observed === observed && known.observedDirectory === dir) return known.manifest;

  const status = packageFileStatus(dir, PLUGIN_MANIFEST_FILE);
  // A missing, irregular or oversized manifest is forgotten without being read.
  if (!status?.isFile() || status.size > PLUGIN_MANIFEST_MAX_BYTES) {
    cache.delete(id);
    return null;
  }
  // The wire part depends on the manifest passed in: the known one when testing the cache, the
  // resulting one when storing.
  const signatureOf = (manifest: PluginManifest | null): string =>
    `${status.mtimeNs}:${status.size}|${serviceWireAssetsKey(dir, manifest)}`;
  // An entry with a null manifest is never reused, so a failed read is tried again on the next
  // call.
  const { manifest, wires } =
    known?.manifest && known.signature === signatureOf(known.manifest)
      ? known
      : readTrustedPluginManifest(id, read, validate, readMany, legacyServiceAliases);
  // Spreading null adds nothing, so a failed read stores no observation. After a signature hit the
  // same manifest object is stored with the new observation, and the next call can take the first
  // shortcut.
  const confirmation = manifest && { observed, observedDirectory: dir };
  cache.set(id, { manifest, wires, signature: signatureOf(manifest), ...confirmation });
  return manifest;
}
