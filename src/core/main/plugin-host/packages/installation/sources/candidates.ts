/** A picked archive, or a copied folder, as a package that passed every check. Each refusal is a sentence to show. */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { PLUGIN_MANIFEST_MAX_BYTES } from '#contracts/plugin-api/contracts/identity.ts';
import { PLUGIN_MANIFEST_FILE } from '#contracts/plugin-api/packages/artifacts/references.ts';
import { MAX_PLUGIN_FILE_READ } from '#contracts/plugin-api/packages/limits.ts';
import { parsePluginManifestJson } from '#contracts/plugin-api/packages/manifest-json.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { safeRelPath } from '#contracts/plugin-api/packages/paths.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { isNotFound } from '../../../../filesystem/file-errors.ts';
import { readRegularFileBoundedSync } from '../../../../filesystem/reads/bounded-read.ts';
import { boundedArchiveBytes, boundedArchiveText } from '../../../../platform/zip/bounded-files.ts';
import type { ExtractedFiles } from '../../../../platform/zip/contract.ts';
import { rootedAtMarker } from '../../../../filesystem/durable/publish-files.ts';
import { readArchiveFiles } from '../../../../platform/zip/read-archive.ts';
import { PLUGIN_ARCHIVE_TEXTS } from '../../admission/cache/content/archive-texts.ts';
import { validatePluginArtifactGraph } from '../../admission/cache/content/artifact-graph.ts';
import { pluginPackageInventoryFromArtifactHashes } from '../../admission/cache/content/digest.ts';
import {
  pluginPackageInventorySteps,
  stagedPluginArtifactSizesSteps,
} from '../../admission/cache/content/directory-inventory.ts';
import { readPackageBytesBounded } from '../../admission/cache/content/folder-reads.ts';
import type { ArtifactHashRow, PluginPackageInventory } from '../../admission/cache/contract.ts';
import { PLUGIN_ARCHIVE_LIMITS, WALK_PAUSE_ENTRIES } from '../../admission/cache/limits.ts';
import { retainedBytesDigest } from '../../admission/cache/reads/descriptor-read.ts';
import { type CacheReadProgram, pause, runCacheReadAsync } from '../../admission/cache/reads/program.ts';
import type { ManifestValidator } from '../../admission/manifests/package-manifest.ts';
import { validateUserWorkerManifest, validateUserWorkerSource } from '../../worker-validation.ts';
import { manifestBytesAt } from './manifest.ts';

/**
 * Both ports are consulted in checkedManifest alone, so an archive, a picked folder and a staged
 * copy answer to the same rules.
 */
export interface PluginCandidatePorts {
  readonly validateManifest: ManifestValidator;
  isBuiltin(id: string): boolean;
}

export interface PluginPackageCandidate extends PluginPackageInventory {
  readonly manifest: PluginManifest;
  /** Of all its files together. */
  readonly bytes: number;
}

/**
 * Works on the archive's files as read, and hands them back with the result. The checks run before
 * the hashing, so a refused archive costs no digests: manifest, then file graph, then the source
 * of its main file, then the hash of each file.
 */
export async function readPluginZipCandidate(
  file: string,
  ports: PluginCandidatePorts,
): Promise<PluginPackageCandidate & { readonly files: ExtractedFiles }> {
  const archive = await readArchiveFiles(file, PLUGIN_ARCHIVE_LIMITS, PLUGIN_ARCHIVE_TEXTS);
  const files = rootedAtMarker(archive, PLUGIN_MANIFEST_FILE, (path) => t('pluginErrors.archiveOutsideRoot', { path }));
  if (!files) throw new Error(t('pluginErrors.archiveManifestMissing'));
  const manifestBytes = boundedArchiveBytes(files, PLUGIN_MANIFEST_FILE, PLUGIN_MANIFEST_MAX_BYTES, fileTooLarge);
  const manifest = checkedManifest(manifestBytes, (entry) => files.has(entry), ports);
  // Measured from the very bytes that are hashed below, so the sizes, the total and the inventory
  // speak of the same content.
  const sizes = new Map(files.entries().map(([name, bytes]) => [name, bytes.length]));
  checkFiles(manifest, sizes, (main) => boundedArchiveText(files, main, MAX_PLUGIN_FILE_READ, fileTooLarge));
  const rows = await runCacheReadAsync(hashedRows(files));
  return { manifest, files, bytes: totalOf(sizes), ...pluginPackageInventoryFromArtifactHashes(rows) };
}

/** The host goes on between the pieces. */
function* hashedRows(files: ExtractedFiles): CacheReadProgram<ArtifactHashRow[]> {
  const rows: ArtifactHashRow[] = [];
  for (const [name, bytes] of files) {
    // Zero rows also satisfies this, so the first pause comes before any hashing. Were the
    // constant 100, pauses would fall before files 1, 101 and 201.
    if (rows.length % WALK_PAUSE_ENTRIES === 0) yield* pause();
    // The digest is itself a program of steps, so one large file can also hand control back
    // between its pieces.
    rows.push({ path: name, byteLength: bytes.length, fileSha256: yield* retainedBytesDigest(bytes) });
  }
  return rows;
}

/** Says which plugin a picked folder is. It may change afterwards: only `readStagedCandidate` of its copy counts. */
export async function readPickedManifest(folder: string, ports: PluginCandidatePorts): Promise<PluginManifest> {
  // A folder without the manifest gets the plain sentence that it is missing. Every other failure
  // of the read is told as an unreadable manifest and keeps its cause.
  const { bytes } = await readPackageBytesBounded(folder, PLUGIN_MANIFEST_FILE, PLUGIN_MANIFEST_MAX_BYTES).catch(
    (error: unknown) => {
      throw isNotFound(error) ? new Error(t('pluginErrors.archiveManifestMissing')) : unreadableManifest(error);
    },
  );
  // Looks at the live folder and only asks whether the main entry exists. The file graph and the
  // worker source are left to the check of the copy.
  return checkedManifest(bytes, (entry) => existsSync(path.join(folder, entry)), ports);
}

/**
 * Goes over the copy twice: first for sizes, which settle whether the files are acceptable, and at
 * the end for the digests. Only a copy that passed the manifest, graph and source checks is
 * hashed.
 */
export async function readStagedCandidate(
  staging: string,
  ports: PluginCandidatePorts,
): Promise<PluginPackageCandidate> {
  const sizes = await runCacheReadAsync(stagedPluginArtifactSizesSteps(staging)).catch(refuseFiles);
  // A copy that lacks its manifest is told as a change, not as a package without one: the missing
  // manifest has its own sentence when the folder is picked.
  if (!sizes.has(PLUGIN_MANIFEST_FILE)) throw new Error(PLUGIN_ARCHIVE_TEXTS.changed());
  const manifest = checkedManifest(manifestBytesAt(staging), (entry) => sizes.has(entry), ports);
  checkFiles(manifest, sizes, (main) => {
    // The measured size gives a refusal that names the file. The read below has the same limit
    // again, because the file on disk can grow after it was measured.
    if (sizes.get(main)! > MAX_PLUGIN_FILE_READ) throw new Error(fileTooLarge(main));
    return readRegularFileBoundedSync(path.join(staging, main), MAX_PLUGIN_FILE_READ).toString();
  });
  const inventory = await runCacheReadAsync(pluginPackageInventorySteps(staging));
  return { manifest, bytes: totalOf(sizes), ...inventory };
}

/** 0 for a package that can't be measured, which an update may be there to mend. */
export async function installedPackageBytes(directory: string): Promise<number> {
  // Only the measuring is forgiven. A failure anywhere in the walk gives 0 for the whole package,
  // not the sum of what was reached.
  try {
    return totalOf(await runCacheReadAsync(stagedPluginArtifactSizesSteps(directory)));
  } catch {
    return 0;
  }
}

/**
 * Shared by all three readers, which differ only in where the bytes come from and how they look up
 * an entry. The order matters: the value stays unknown until the validator accepts it, and the id
 * and the worker rules are read from the typed manifest after that.
 */
function checkedManifest(bytes: Uint8Array, has: (entry: string) => boolean, ports: PluginCandidatePorts) {
  let raw: unknown;
  try {
    raw = parsePluginManifestJson(bytes);
  } catch (error) {
    throw unreadableManifest(error);
  }
  refuseWith(
    ports.validateManifest(raw, (main) => {
      // A main path without a safe relative form counts as absent, so the lookup never gets the
      // raw text and cannot be led outside the package.
      const entry = safeRelPath(main);
      return entry !== null && has(entry);
    }),
  );
  // The cast rests wholly on the validator above having answered null. Moving it earlier would let
  // unchecked fields pass as typed ones.
  const manifest = raw as PluginManifest;
  if (ports.isBuiltin(manifest.id)) throw new Error(t('pluginErrors.builtinId', { id: manifest.id }));
  refuseWith(validateUserWorkerManifest(manifest));
  return manifest;
}

function checkFiles(manifest: PluginManifest, sizes: Map<string, number>, readMain: (main: string) => string): void {
  try {
    validatePluginArtifactGraph(manifest, sizes);
  } catch (error) {
    // Throws, so the source check below never runs on a package whose graph was refused.
    refuseFiles(error);
  }
  // The assertion relies on checkedManifest having run first: there, a main without a safe path is
  // answered as absent. The reader is a callback so that the source is loaded only once the graph
  // holds.
  refuseWith(validateUserWorkerSource(readMain(safeRelPath(manifest.main)!)));
}

/**
 * Typed as never, so it fits in a promise's catch without widening the result. The original error
 * stays as the cause, and its text becomes the reason shown.
 */
function refuseFiles(error: unknown): never {
  throw new Error(t('pluginErrors.archiveFilesRefused', { reason: failureText(error) }), { cause: error });
}

/**
 * The validators answer null for a pass and a sentence for a refusal. This turns the second into
 * an exception, so that callers read as a list of checks.
 */
function refuseWith(sentence: string | null): void {
  if (sentence !== null) throw new Error(sentence);
}

/**
 * Returns the error and leaves the throw to the caller, which lets readPickedManifest choose
 * between two errors in one expression.
 */
function unreadableManifest(error: unknown): Error {
  return new Error(t('pluginErrors.invalidJson', { error: failureText(error) }), { cause: error });
}

function fileTooLarge(name: string): string {
  return t('pluginErrors.archiveFileTooLarge', { path: name });
}

/**
 * The starting 0 matters for an empty map, where a reduce without it would throw. Sizes 10 and 20
 * give 30.
 */
function totalOf(sizes: ReadonlyMap<string, number>): number {
  return sizes.values().reduce((sum, size) => sum + size, 0);
}
