/** The private file in the cache root that pins which bytes were admitted for an installed plugin. */
import { createHash } from 'node:crypto';

import {
  canonicalPackageInventoryText,
  isPackageArtifactDigest,
  isPackageArtifactPath,
  isPackageArtifactRecord,
  type PackageArtifactRecord,
} from '#contracts/plugin-api/packages/artifacts/inventory.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { keepNewest } from '#core/shared/plugin-api/lanes/recent.ts';
import { VersionedDocumentStore } from '../../../../../filesystem/durable/versioned-document-store.ts';
import { isPackageDigest } from '../content/digest.ts';
import { PluginPackageCacheError } from '../contract.ts';
import { MAX_GENERATIONS, MAX_RECORD_BYTES, PLUGIN_ARCHIVE_LIMITS } from '../limits.ts';
import { isPrivateFile, isSingleFile } from '../reads/entries.ts';
import { statusIfPresent } from '../reads/file-steps.ts';
import { PRIVATE_FILE_MODE } from './layout.ts';

export interface InstalledGeneration {
  readonly packageDigest: string;
  readonly inventoryDigest: string;
  /**
   * Keyed by path. The order of the keys is part of the stored text.
   */
  readonly artifacts: Readonly<Record<string, PackageArtifactRecord>>;
}

export interface InstalledInventory {
  readonly schemaVersion: 1;
  readonly pluginId: string;
  /** The newest last. */
  readonly generations: readonly InstalledGeneration[];
}

/** A change reads its document several times, and one of a large package takes long to check. */
const checked = new Map<string, InstalledInventory>();
const MAX_CHECKED = 2;
/** By their text. A new document repeats the versions of the last one. */
const checkedGenerations = new Map<string, InstalledGeneration>();
const MAX_CHECKED_GENERATIONS = 4;

const INVALID_GENERATION = 'installed inventory generation is invalid';
const INVALID_IDENTITY = 'installed inventory schema or identity is invalid';

/**
 * Returning `never` lets TypeScript narrow types after a call, and lets the call stand inside an
 * expression, as after `??`.
 */
function refuse(message: string): never {
  throw new PluginPackageCacheError(message);
}

/** A row in the one order of members in which it is stored. */
export function installedGeneration(
  packageDigest: string,
  entries: readonly (readonly [string, PackageArtifactRecord])[],
): InstalledGeneration {
  // Copying three named members drops extra ones and fixes their order. Names sort by their UTF-8
  // bytes, independent of locale: "B" (0x42) comes before "a" (0x61), and "a" before "é" (0xC3).
  const sorted = entries
    .map(([name, { kind, size, sha256 }]) => ({ bytes: Buffer.from(name), name, record: { kind, size, sha256 } }))
    .toSorted((a, b) => a.bytes.compare(b.bytes));
  return {
    packageDigest,
    inventoryDigest: createHash('sha256').update(canonicalPackageInventoryText(entries)).digest('hex'),
    artifacts: Object.fromEntries(sorted.map(({ name, record }) => [name, record])),
  };
}

/**
 * `JSON.stringify` keeps insertion order, so reordering these members would make the parser refuse
 * every document stored before.
 */
export function installedInventoryText(pluginId: string, generations: readonly InstalledGeneration[]): string {
  return JSON.stringify({ schemaVersion: 1, pluginId, generations });
}

/**
 * Accepts only text that `installedInventoryText` would write for the same content. The result may
 * come from the cache and be shared between callers, so nobody may change it.
 */
export function parseInstalledInventory(raw: string, id: string): InstalledInventory {
  const known = checked.get(raw);
  // The cache is keyed by text alone. The same text asked for under another id misses here and is
  // refused by the identity check below.
  if (known?.pluginId === id) return known;
  let document: unknown;
  try {
    document = JSON.parse(raw);
  } catch {
    refuse('installed inventory is malformed');
  }
  if (!isRecord(document)) refuse('installed inventory shape is invalid');
  const { schemaVersion, pluginId, generations: rows } = document;
  if (schemaVersion !== 1 || pluginId !== id || !Array.isArray(rows)) refuse(INVALID_IDENTITY);
  if (rows.length === 0 || rows.length > MAX_GENERATIONS) refuse(INVALID_IDENTITY);
  // A package digest may occur once per document, even if the rows differ otherwise.
  const digests = new Set<string>();
  const generations = rows.map((row: unknown) => {
    const generation = checkedGeneration(row);
    if (digests.has(generation.packageDigest)) refuse(INVALID_GENERATION);
    digests.add(generation.packageDigest);
    return generation;
  });
  // Parsing hides differences that encoding again brings out: spaces, another order of members,
  // repeated keys, or unknown members that `checkedGeneration` dropped. A single space after a
  // comma is enough to be refused.
  if (installedInventoryText(id, generations) !== raw) refuse('installed inventory encoding changed');
  const inventory: InstalledInventory = { schemaVersion, pluginId: id, generations };
  // Reached only after every check, so refused text is never remembered.
  keepNewest(checked.set(raw, inventory), MAX_CHECKED);
  return inventory;
}

export function checkedGeneration(row: unknown): InstalledGeneration {
  // The key is the row as it came, before unknown members are dropped, so any difference in
  // content or order misses the cache and is checked anew.
  const text = JSON.stringify(row);
  const known = checkedGenerations.get(text);
  if (known) return known;
  // A row that is no record yields three undefined values, which the next check refuses.
  const { packageDigest, inventoryDigest, artifacts } = isRecord(row) ? row : {};
  if (!isPackageDigest(packageDigest) || !isPackageArtifactDigest(inventoryDigest) || !isRecord(artifacts)) {
    refuse(INVALID_GENERATION);
  }
  const listed = Object.entries(artifacts);
  if (listed.length === 0 || listed.length > PLUGIN_ARCHIVE_LIMITS.maxEntries) {
    refuse('installed inventory artifact count is invalid');
  }
  const generation = installedGeneration(
    packageDigest,
    listed.map(([name, record]) =>
      isPackageArtifactPath(name) && isPackageArtifactRecord(record)
        ? [name, record]
        : refuse('installed inventory artifact is invalid'),
    ),
  );
  // The digest was computed again from the listed artifacts, so a changed path, size or hash no
  // longer matches the stored one.
  if (generation.inventoryDigest !== inventoryDigest) refuse('installed inventory digest changed');
  keepNewest(checkedGenerations.set(text, generation), MAX_CHECKED_GENERATIONS);
  return generation;
}

/**
 * The parser is bound to `id`, so a store opened for one plugin refuses another plugin's document.
 */
export function installedInventoryStore(file: string, id: string): VersionedDocumentStore<InstalledInventory> {
  return new VersionedDocumentStore({
    file,
    maxBytes: MAX_RECORD_BYTES,
    mode: PRIVATE_FILE_MODE,
    schema: { version: 1, parse: (raw) => parseInstalledInventory(raw, id) },
  });
}

/** Null when there is no file. One that is damaged or newer is refused. */
export function readInstalledInventory(file: string, id: string): InstalledInventory | null {
  const status = statusIfPresent(file);
  if (status === undefined) return null;
  // Judged before the store reads anything. Sizes from 1 to `MAX_RECORD_BYTES` pass, both
  // included; an empty file is an error, not an absent inventory.
  if (!isSingleFile(status) || status.size < 1 || status.size > MAX_RECORD_BYTES) {
    refuse('installed inventory file is unsafe');
  }
  if (!isPrivateFile(status)) refuse('installed inventory file is not private');
  // The file was there a moment ago, so a store without a value is a failure and must not pass for
  // null.
  return installedInventoryStore(file, id).read().value ?? refuse(INVALID_IDENTITY);
}
