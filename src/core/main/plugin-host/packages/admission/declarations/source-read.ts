/** Reads files straight from a package's source folder, and proves later that nothing it read has moved. */
import { hash } from 'node:crypto';
import { type BigIntStats, lstatSync } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { safeRelPath } from '#contracts/plugin-api/packages/paths.ts';
import { readAuthorizedFileBounded } from '../../../../filesystem/reads/authorized-read.ts';
import { readRegularFileBoundedSync } from '../../../../filesystem/reads/bounded-read.ts';
import type { Authorize } from '../../../../filesystem/reads/read-control.ts';
import { isSameFsPath } from '../../../../platform/paths/comparable-path.ts';
import { observationRevision, watchedObservation } from '../../../../platform/paths/observations.ts';
import { openedArtifactDigest, statusIfPresentAsync } from '../builtins/inventory-files.ts';
import { PLUGIN_ARCHIVE_LIMITS } from '../cache/limits.ts';
import { packageArtifactFingerprint } from '../cache/reads/entries.ts';
import { statusIfPresent } from '../cache/reads/file-steps.ts';
import type { CapturedPackage } from '../records.ts';

/**
 * The code doubles as the message, so a caller can match either one. `path` is set only when a
 * given file is refused; the stale and unsafe-path errors made below carry none.
 */
export class PluginDeclarationError extends Error {
  override readonly name = 'PluginDeclarationError';
  readonly code: string;
  readonly path: string | undefined;

  constructor(code: string, path?: string) {
    super(code);
    this.code = code;
    this.path = path;
  }
}

export interface DeclarationSource {
  readonly root: string;
  readonly id: string;
  /**
   * Null means that there is no list to hold the files against, so any plain file inside the
   * folder may be read.
   */
  readonly inventory: CapturedPackage | null;
  /** Throws once the context that the read belongs to has moved. */
  readonly fence: () => void;
  /** True only while the files with these digests can't change. */
  readonly isProtected: (digests: ReadonlyMap<string, string>) => boolean;
  /**
   * Called to mark a moment. The function it hands back answers true for as long as nothing has
   * been invalidated since that moment.
   */
  readonly captureInvalidation: () => () => boolean;
}

interface RecordedFile {
  /** Both null for a file that was absent. */
  readonly fingerprint: string | null;
  readonly digest: string | null;
  /**
   * Kept from the first read, so that a proof that hashes the file again does so under the same
   * limit.
   */
  readonly maxBytes: number;
}

/**
 * Joined folder path to the fingerprint it had when a read first went through it.
 */
type Directories = Map<string, string>;

/** After so many, a proof that keeps being overtaken runs without yielding. */
const ASYNC_PROOF_ATTEMPTS = 3;

const stale = (): Error => new PluginDeclarationError('plugin_declaration_stale');
const unsafe = (): Error => new PluginDeclarationError('plugin_declaration_unsafe_path');
/**
 * A second hard link would let the content change through a name outside the package folder. The
 * statuses come from `lstat`, so a symbolic link is no plain file either.
 */
const isPlainFile = (status: BigIntStats): boolean => status.isFile() && status.nlink === 1n;

function assertDirectory(status: BigIntStats, fingerprint: string): void {
  if (!status.isDirectory() || packageArtifactFingerprint(status) !== fingerprint) throw stale();
}

/**
 * No status passes, which is right only for a file recorded as absent. If such a file has appeared
 * since, its fingerprint differs from the recorded null and the proof fails. For files recorded as
 * present the callers use `lstat`, which throws by itself when the file is gone.
 */
function assertFile(status: BigIntStats | undefined, { fingerprint }: RecordedFile): void {
  if (status && (!isPlainFile(status) || packageArtifactFingerprint(status) !== fingerprint)) throw stale();
}

/**
 * Reads collect two things to prove later: the folders on the way to each file, and the files
 * themselves, absent ones included. A proof compares the statuses of both with what was recorded,
 * and hashes the contents again unless protection or quiet makes that needless.
 */
export class DeclarationSourceRead {
  readonly #source: DeclarationSource;
  readonly #directory: string;
  readonly #directories: Directories = new Map();
  readonly #files = new Map<string, RecordedFile>();
  #totalBytes = 0;
  /**
   * The last folder check that passed. While its token still fits, `#proveNamespace` needs no new
   * look at the disk.
   */
  #namespace: { token: string; transient: Directories | undefined } | undefined;
  /** True while nothing was reported or published since the last proof that hashed. */
  #isQuiet: () => boolean;

  constructor(source: DeclarationSource) {
    this.#source = source;
    this.#directory = join(source.root, source.id);
    // Captured before the first read, so that a change reported while files are being recorded
    // makes the first proof hash them.
    this.#isQuiet = this.#captureQuiet();
  }

  /** The SHA-256 of every file recorded as present. */
  get digests(): Map<string, string> {
    return new Map([...this.#files].flatMap(([path, { digest }]) => (digest === null ? [] : [[path, digest]])));
  }

  /** The file becomes part of every later proof. */
  record(relative: string, maxBytes: number): Promise<Buffer | null> {
    return this.#read(relative, maxBytes, undefined);
  }

  /**
   * The fresh map takes the parent folders, so neither they nor the file join later proofs or the
   * budget. An unlisted path that doesn't exist gives null here, where `record` refuses it unread.
   */
  readListedArtifact(relative: string, maxBytes: number): Promise<Buffer | null> {
    return this.#read(relative, maxBytes, new Map());
  }

  assertCurrent(): void {
    const wasQuiet = this.#isQuiet();
    // The new mark is taken before any file is looked at. Something reported during this proof
    // then already counts against it, and the next proof hashes again.
    const isQuiet = wasQuiet ? this.#isQuiet : this.#captureQuiet();
    this.#proveNamespace();
    const isProtected = this.#isProtected();
    this.#proveInventory(isProtected);
    for (const [relative, file] of this.#files) {
      const path = join(this.#directory, relative);
      const check = (): void =>
        assertFile(file.digest === null ? statusIfPresent(path) : lstatSync(path, { bigint: true }), file);
      // A write through a second link raises no event, so the status is always looked at.
      check();
      // The status was compared above in each case. Hashing is left out when the files can't
      // change, when nothing was reported since the last hashing, or when there is no content.
      if (isProtected || wasQuiet || file.digest === null) continue;
      if (hash('sha256', readRegularFileBoundedSync(path, file.maxBytes)) !== file.digest) throw stale();
      // Catches a file that was replaced or written while its bytes were being read.
      check();
    }
    // Folders and inventory are proven on both sides of the file loop, so that a swap during the
    // loop doesn't pass.
    this.#proveInventory(isProtected);
    this.#proveNamespace();
    // With protection no content was hashed, so if it was lost on the way this pass proves too
    // little, and the proof starts over with a fresh answer.
    if (!isProtected) this.#isQuiet = isQuiet;
    else if (!this.#isProtected()) this.assertCurrent();
  }

  async proveCurrentAsync(): Promise<void> {
    const { fence } = this.#source;
    // Only statuses are left to compare, which is quicker than one turn through the thread pool.
    if (this.#isQuiet()) return this.assertCurrent();
    // An attempt counts only if nothing moved while it waited for the disk. A real mismatch throws
    // at once and isn't tried again.
    for (let attempt = 0; attempt < ASYNC_PROOF_ATTEMPTS; attempt += 1) {
      fence();
      const isProtected = this.#isProtected();
      const isQuiet = this.#captureQuiet();
      const revision = observationRevision();
      await this.#proveSurroundingsAsync(isProtected);
      for (const [relative, file] of this.#files) {
        const path = join(this.#directory, relative);
        assertFile(file.digest === null ? await statusIfPresentAsync(path) : await lstat(path, { bigint: true }), file);
        // The context can move during every await, so the fence is asked after each one before the
        // result is used.
        fence();
        if (isProtected || file.digest === null) continue;
        const { digest, status } = await this.#readBytes(path, file.maxBytes, fence);
        assertFile(status, file);
        if (digest !== file.digest) throw stale();
      }
      await this.#proveSurroundingsAsync(isProtected);
      // An event from anywhere raises the revision, so this may repeat a proof that was sound; it
      // never accepts one that was overtaken.
      if (observationRevision() !== revision || (isProtected && !this.#isProtected())) continue;
      if (!isProtected) this.#isQuiet = isQuiet;
      return;
    }
    // Without an await no other work of this thread can come between the steps, so this last pass
    // can't be put off by events handled here.
    this.assertCurrent();
  }

  #captureQuiet(): () => boolean {
    const isUnchanged = this.#source.captureInvalidation();
    const revision = observationRevision();
    return () => isUnchanged() && observationRevision() === revision;
  }

  #isProtected(): boolean {
    return this.#source.isProtected(this.digests);
  }

  /**
   * Under protection the identity check is enough, if the inventory has one. Otherwise the full
   * check runs, and without an inventory there is nothing to prove.
   */
  #proveInventory(isProtected: boolean): void {
    const { inventory } = this.#source;
    if (isProtected && inventory?.assertIdentityCurrent) inventory.assertIdentityCurrent();
    else inventory?.assertCurrent();
  }

  #proveNamespace(transient?: Directories): void {
    this.#source.fence();
    const watched = watchedObservation([{ directory: this.#source.root, recursive: true }], 'exact');
    // The number of folders is part of the token, so a newly captured parent forces a new round.
    // With revision 7, two folders and no transient map it ends in "7 2 ".
    const token = [watched, observationRevision(), this.#directories.size, transient?.size].join(' ');
    // The map is compared by identity too, as another read's map could have the same size but hold
    // other folders.
    if (this.#namespace?.token === token && this.#namespace.transient === transient) return;
    // Cleared first, so that a check that throws halfway leaves no earlier success behind.
    this.#namespace = undefined;
    for (const [path, fingerprint] of [...this.#directories, ...(transient ?? [])]) {
      assertDirectory(lstatSync(path, { bigint: true }), fingerprint);
    }
    this.#namespace = { token, transient };
  }

  async #proveSurroundingsAsync(isProtected: boolean): Promise<void> {
    const { fence, inventory } = this.#source;
    if (!isProtected && inventory?.proveCurrentAsync) await inventory.proveCurrentAsync(fence);
    else this.#proveInventory(isProtected);
    // Each folder is looked at anew here, without the shortcut of the token.
    for (const [path, fingerprint] of this.#directories) {
      fence();
      assertDirectory(await lstat(path, { bigint: true }), fingerprint);
    }
    fence();
  }

  async #captureParents(relative: string, into: Directories): Promise<void> {
    let path = this.#directory;
    // The empty first name stands for the package folder itself. For `i18n/ru/a.json` the loop
    // visits the package folder, `i18n` and `i18n/ru`; the file name is cut off.
    for (const name of ['', ...relative.split('/').slice(0, -1)]) {
      path = join(path, name);
      const status = await lstat(path, { bigint: true });
      this.#source.fence();
      if (!status.isDirectory()) throw unsafe();
      const fingerprint = packageArtifactFingerprint(status);
      // A folder seen for the first time is compared with itself and passes. One seen before must
      // still have its old fingerprint, so files read at different times come from the same
      // folders.
      if ((this.#directories.get(path) ?? into.get(path) ?? fingerprint) !== fingerprint) throw stale();
      into.set(path, fingerprint);
    }
  }

  async #readBytes(path: string, maxBytes: number, fence: () => void) {
    const authorize: Authorize = (candidate) => {
      fence();
      if (!isSameFsPath(candidate, path)) throw unsafe();
      return candidate;
    };
    const { bytes } = await readAuthorizedFileBounded(path, authorize, maxBytes, { assertCurrent: fence });
    const digest = await openedArtifactDigest(bytes, undefined, fence);
    // Taken after reading and hashing, so that a caller who compares it with an earlier status
    // covers the whole read.
    const status = await lstat(path, { bigint: true });
    fence();
    return { bytes, digest, status };
  }

  async #read(relative: string, maxBytes: number, transient: Directories | undefined): Promise<Buffer | null> {
    const refusal = (code: string): Error => new PluginDeclarationError(code, relative);
    // A path that would need tidying is refused, not corrected. So one file can't be recorded
    // under two spellings.
    if (safeRelPath(relative) !== relative) throw unsafe();
    // Handed on as the fence of the read, so the folders are proven again between its steps, not
    // only the context.
    const fence = (): void => this.#proveNamespace(transient);
    fence();
    const { inventory } = this.#source;
    const listed = inventory?.artifacts.find(({ path }) => path === relative);
    if (inventory && !listed && !transient) throw refusal('plugin_declaration_artifact_unlisted');
    await this.#captureParents(relative, transient ?? this.#directories);

    const path = join(this.#directory, relative);
    const before = await statusIfPresentAsync(path);
    fence();
    if (!before) {
      if (listed) throw refusal('plugin_declaration_artifact_missing');
      // Absence is recorded as well: a file that turns up later makes the next proof fail.
      if (!transient) this.#files.set(relative, { fingerprint: null, digest: null, maxBytes });
      return null;
    }
    // Only a transient read gets here unlisted, as `record` was refused above. The file exists but
    // the inventory doesn't know it.
    if (inventory && !listed) throw refusal('plugin_declaration_artifact_unlisted');
    if (!isPlainFile(before)) throw unsafe();
    const { bytes, digest, status } = await this.#readBytes(path, maxBytes, fence);
    const fingerprint = packageArtifactFingerprint(status);
    if (fingerprint !== packageArtifactFingerprint(before)) throw stale();
    if (listed && (listed.byteLength !== bytes.length || listed.fileSha256 !== digest)) {
      throw refusal('plugin_declaration_artifact_digest_mismatch');
    }
    if (transient) return bytes;
    this.#files.set(relative, { fingerprint, digest, maxBytes });
    this.#totalBytes += bytes.length;
    const { maxEntries, maxUncompressedBytes } = PLUGIN_ARCHIVE_LIMITS;
    // Absent files count towards the entries but add no bytes. Transient reads have returned
    // before this and count for neither.
    if (this.#files.size > maxEntries || this.#totalBytes > maxUncompressedBytes)
      throw refusal('plugin_declaration_budget_exceeded');
    return bytes;
  }
}
