/** Whether the bytes of a builtin package are those that the signed inventory lists. */
import { hash } from 'node:crypto';
import { join } from 'node:path';
import type { PackageInventoryEntry } from '#contracts/plugin-api/packages/artifacts/inventory.ts';
import { PLUGIN_MANIFEST_FILE } from '#contracts/plugin-api/packages/artifacts/references.ts';
import { MAX_PLUGIN_FILE_READ } from '#contracts/plugin-api/packages/limits.ts';
import { safeRelPath } from '#contracts/plugin-api/packages/paths.ts';
import { fileError } from '../../../../filesystem/file-errors.ts';
import { readRegularFileBoundedSync } from '../../../../filesystem/reads/bounded-read.ts';
import { endObservationTurn } from '../../../../platform/paths/observations.ts';
import { PluginPackageCacheError } from '../cache/contract.ts';
import {
  type ArtifactReproof,
  type PackageAttestation,
  type PackageFileReader,
  type PackageRefusal,
  UNATTESTED_PACKAGE,
  VERIFIED_PACKAGE,
} from '../records.ts';
import { PluginPackageCodeRevokedError } from '../runtime/code-revocation.ts';
import { PACKAGE_INVENTORY_FILE } from './deployment.ts';
import { openedArtifactDigest } from './inventory-files.ts';
import { BuiltinInventorySource, type BuiltinSigning } from './inventory-source.ts';
import { UNLISTED_PACKAGE } from './refusals.ts';

/**
 * Called for each refusal that `remember` records, repeats of the same file included.
 */
export type RefusalReporter = (refusal: PackageRefusal & { readonly pluginId: string }) => void;

/**
 * A given `digest` must be the lower-case hex SHA-256 of these same `bytes`, since it is used in
 * place of hashing them here.
 */
export function compareOpenedArtifact(
  entry: PackageInventoryEntry,
  relative: string,
  bytes: Uint8Array,
  digest?: string,
): PackageRefusal | null {
  const record = entry.artifacts.get(relative);
  if (!record) return { path: relative, code: 'artifact_unlisted' };
  // The size is compared first, so bytes of the wrong length are refused without being hashed.
  const isSame = bytes.length === record.size && (digest ?? hash('sha256', bytes)) === record.sha256;
  return isSame ? null : { path: relative, code: 'artifact_digest_mismatch' };
}

function untrusted(refusal: PackageRefusal): PackageAttestation {
  return { status: 'untrusted', refusal };
}

/** A refusal stands until that file is opened with the right bytes, or the inventory is another. */
export class BuiltinPackageAttestation extends BuiltinInventorySource {
  readonly #report: RefusalReporter;
  /** What each package's last successful check rested on. */
  readonly #verified = new Map<string, string>();
  /** A generation of the cache keeps the entry that admitted it, whatever becomes of the inventory. */
  readonly #pinned = new Map<string, { dir: string; entry: PackageInventoryEntry }>();
  /**
   * The refused files of each package, with the key of the inventory they were last refused under.
   * A package with no refusals left has no entry.
   */
  readonly #refused = new Map<string, { inventoryKey: string; codes: Map<string, PackageRefusal['code']> }>();

  constructor(builtinDir: () => string, report: RefusalReporter, signing: BuiltinSigning) {
    super(builtinDir, signing);
    this.#report = report;
  }

  /** Checks the manifest and the main entry; every other file is checked when it is opened. */
  assess(id: string, dir: string, main: unknown, read?: PackageFileReader): PackageAttestation {
    // A pinned copy is judged without looking at the inventory again; only a refusal recorded
    // since can make it untrusted. The same id in another folder goes through the whole check.
    if (this.#pinned.get(id)?.dir === dir) return this.#standing(id) ?? VERIFIED_PACKAGE;
    const inventory = this.inventory();
    if (!inventory) return UNATTESTED_PACKAGE;
    if ('code' in inventory) return untrusted({ path: PACKAGE_INVENTORY_FILE, code: inventory.code });
    const entry = inventory.packages.get(id);
    if (!entry) return untrusted(UNLISTED_PACKAGE);
    // This must come before `#standing`, or a refusal made under an earlier inventory would still
    // decide the answer under the present one.
    this.forgetRefusalFromOlderInventory(id);
    const standing = this.#standing(id);
    if (standing) return standing;

    const mainPath = safeRelPath(main);
    // Everything the verdict depends on, as one string. A change of folder, inventory, package
    // entry or main path gives another string, and the files are read and compared again.
    const basis = JSON.stringify([dir, this.#inventoryKey, entry.inventoryDigest, mainPath]);
    if (this.#verified.get(id) === basis) return VERIFIED_PACKAGE;
    // A main entry that `safeRelPath` turns down leaves only the manifest to check here.
    for (const relative of mainPath === null ? [PLUGIN_MANIFEST_FILE] : [PLUGIN_MANIFEST_FILE, mainPath]) {
      const refusal = this.verifyStoredArtifact(entry, id, dir, relative, read);
      if (refusal) return untrusted(refusal);
    }
    this.#verified.set(id, basis);
    // A folder other than the package's own place among the builtins is pinned to the entry just
    // used. Files opened later are then compared with that entry, even after the inventory is
    // replaced.
    if (dir !== join(this.builtinDir(), id)) this.#pinned.set(id, { dir, entry });
    return VERIFIED_PACKAGE;
  }

  /** A file that can't be read gets no verdict: it is checked again when it is opened. */
  verifyStoredArtifact(
    entry: PackageInventoryEntry,
    id: string,
    dir: string,
    relative: string,
    read?: PackageFileReader,
  ): PackageRefusal | null {
    let bytes: Buffer | null;
    try {
      bytes = read
        ? read(relative, MAX_PLUGIN_FILE_READ)
        : readRegularFileBoundedSync(join(dir, relative), MAX_PLUGIN_FILE_READ);
    } catch (error) {
      // These two are passed on because answering null would let `assess` carry on and call the
      // package verified.
      if (error instanceof PluginPackageCacheError || error instanceof PluginPackageCodeRevokedError) throw error;
      return null;
    }
    // A reader that answers null leaves earlier refusals as they were. An empty buffer is not
    // null, so it is compared like any other content.
    return bytes && this.remember(id, relative, compareOpenedArtifact(entry, relative, bytes));
  }

  /** Hand on the copy that is answered, and only when there is no refusal. */
  async verifyOpenedArtifactAsync(
    id: string,
    relative: string,
    bytes: Buffer,
    signal: AbortSignal,
    close: ArtifactReproof,
  ): Promise<{ bytes: Buffer; refusal: PackageRefusal | null }> {
    signal.throwIfAborted();
    if (bytes.length > MAX_PLUGIN_FILE_READ) throw fileError('EFBIG', 'artifact exceeds read budget');
    // Hashing gives way to the event loop between slices, and the caller's buffer could be changed
    // meanwhile. The copy that is hashed is therefore also the one returned.
    const copy = Buffer.from(bytes);
    const digest = await openedArtifactDigest(copy, signal);
    // `close` is awaited, and the function it yields is called at once. From there to the verdict
    // nothing is awaited, so no other task can run in between.
    (await close())();
    signal.throwIfAborted();
    return { bytes: copy, refusal: this.verifyOpenedArtifact(id, relative, copy, digest) };
  }

  /**
   * A pinned entry goes before the current inventory. Without either there is nothing to compare
   * with, so the answer is null and no record changes. An inventory that was itself refused is
   * recorded under the inventory's file name, not under the file being opened.
   */
  verifyOpenedArtifact(id: string, relative: string, bytes: Buffer, digest?: string): PackageRefusal | null {
    let entry = this.#pinned.get(id)?.entry;
    if (!entry) {
      const inventory = this.inventory();
      if (!inventory) return null;
      if ('code' in inventory)
        return this.remember(id, relative, { path: PACKAGE_INVENTORY_FILE, code: inventory.code });
      entry = inventory.packages.get(id);
      if (!entry) return this.remember(id, relative, { path: relative, code: 'package_unlisted' });
      this.forgetRefusalFromOlderInventory(id);
    }
    return this.remember(id, relative, compareOpenedArtifact(entry, relative, bytes, digest));
  }

  /**
   * Records or clears a verdict and hands it back. If `9` is the only refused file, a null for `9`
   * empties the map and removes the package's entry, so `assess` can verify it again. A refusal
   * filed under the inventory's name isn't cleared by a good file; it stays until `forget` or a
   * changed inventory key drops the entry.
   */
  remember(id: string, relative: string, refusal: PackageRefusal | null): PackageRefusal | null {
    const codes = this.#refused.get(id)?.codes ?? new Map<string, PackageRefusal['code']>();
    if (!refusal) {
      codes.delete(relative);
      if (codes.size === 0) this.#refused.delete(id);
      return null;
    }
    // Adding a refusal also moves the whole entry to the current inventory key, older codes
    // included.
    this.#refused.set(id, { inventoryKey: this.#inventoryKey, codes: codes.set(refusal.path, refusal.code) });
    endObservationTurn();
    this.#report({ pluginId: id, ...refusal });
    return refusal;
  }

  /**
   * With nothing recorded for the package the deletion does nothing, so callers needn't look
   * first.
   */
  forgetRefusalFromOlderInventory(id: string): void {
    if (this.#refused.get(id)?.inventoryKey !== this.#inventoryKey) this.#refused.delete(id);
  }

  /**
   * All three records go together. A pin left behind would keep judging the package by its old
   * entry, and a refusal left behind would keep it untrusted.
   */
  forget(id: string): void {
    for (const known of [this.#verified, this.#pinned, this.#refused]) known.delete(id);
  }

  get #inventoryKey(): string {
    return this.inventoryMemo?.key ?? '';
  }

  /**
   * A map keeps its order of insertion, so with several refused files the one that has stood
   * longest is named. Once that one is cleared, the next takes its place.
   */
  #standing(id: string): PackageAttestation | undefined {
    const [first] = this.#refused.get(id)?.codes ?? [];
    return first && untrusted({ path: first[0], code: first[1] });
  }
}
