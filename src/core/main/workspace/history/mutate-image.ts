/*
 * Replaces or deletes a file to match a checkpoint, provided that the file is still the one seen
 * before. An entry object authorizes one path, reads its status without following links, and
 * compares both with the expectation. The slow check of the bytes runs first, and a quick
 * synchronous one comes right before the change, so that no other work of this process fits
 * between them.
 */
import { hash } from 'node:crypto';
import { type BigIntStats, lstatSync, unlinkSync } from 'node:fs';
import path from 'node:path';
import type { FileAccess } from '../../filesystem/access/file-access.ts';
import { atomicWriteTextFile, syncDirectory } from '../../filesystem/durable/atomic-write.ts';
import { authorizeEntryFor, controlOf, type PathFileActor } from '../../filesystem/effects/actor.ts';
import { changedFileError } from '../../filesystem/file-errors.ts';
import { readAuthorizedFileBounded } from '../../filesystem/reads/authorized-read.ts';
import { isUnchangedFile } from '../../filesystem/reads/file-status.ts';
import { isSameFsPath } from '../../platform/paths/comparable-path.ts';
import type { HistoryImage } from './history-image.ts';
import { MAX_LOCAL_HISTORY_SNAPSHOT_BYTES } from './limits.ts';

const NEW_FILE_MODE = 0o600;
const PERMISSION_BITS = 0o777;
const READ_WRITE_BITS = 0o666;
export const OWNER_EXECUTES = 0o100;

/** A regular file as somebody last saw it. */
export interface ExpectedFile {
  readonly stat: BigIntStats;
  /** The SHA-256 of its bytes. */
  readonly digest: string;
}

/** One directory entry, never what a link there leads to. */
export class HistoryFileEntry {
  readonly path: string;
  readonly #actor: PathFileActor;
  /** Allows this entry alone. */
  readonly authorize: (candidate: string) => string;

  constructor(access: FileAccess, actor: PathFileActor, filePath: string) {
    const authorizeEntry = authorizeEntryFor(access, actor);
    this.#actor = actor;
    this.path = authorizeEntry(filePath);
    this.authorize = (candidate) => {
      // A candidate may be spelled differently, but once it resolves to another entry the
      // operation stops.
      if (!isSameFsPath(authorizeEntry(candidate), this.path)) throw changedFileError(filePath);
      return this.path;
    };
  }

  status(): BigIntStats | undefined {
    return lstatSync(this.authorize(this.path), { bigint: true, throwIfNoEntry: false });
  }

  async read(): Promise<{ readonly bytes: Buffer; readonly digest: string }> {
    const limit = MAX_LOCAL_HISTORY_SNAPSHOT_BYTES;
    const { bytes } = await readAuthorizedFileBounded(this.path, this.authorize, limit, controlOf(this.#actor));
    return { bytes, digest: hash('sha256', bytes) };
  }

  /** Throws unless the expected file stands here untouched; null expects nothing. It takes no turn. */
  fence(expected: ExpectedFile | null): void {
    const now = this.status();
    // The change time is compared in nanoseconds too: a program can set the modification time
    // back, but doing so moves the change time.
    const isAsExpected = expected
      ? now?.isFile() && isUnchangedFile(expected.stat, now) && expected.stat.ctimeNs === now.ctimeNs
      : now === undefined;
    if (!isAsExpected) throw changedFileError(this.path);
  }

  /** The fence, and the bytes as well. Answers them. */
  async verify(expected: ExpectedFile | null): Promise<Buffer | null> {
    this.fence(expected);
    if (!expected) return null;
    const { bytes, digest } = await this.read();
    if (digest !== expected.digest) throw changedFileError(this.path);
    // The file may have been replaced while it was read, so matching bytes alone don't settle it.
    this.fence(expected);
    return bytes;
  }
}

/** Makes a file equal to an image, provided that it still is the expected one; null expects no file. */
export async function mutateHistoryFileImage(
  access: FileAccess,
  actor: PathFileActor,
  filePath: string,
  expected: ExpectedFile | null,
  image: HistoryImage,
): Promise<void> {
  const isTooLarge = image.kind === 'bytes' && image.bytes.length > MAX_LOCAL_HISTORY_SNAPSHOT_BYTES;
  // Plugins may not restore, and they get the same error as for a changed file.
  if (actor.pluginId !== undefined || isTooLarge) throw changedFileError(filePath);
  const entry = new HistoryFileEntry(access, actor, filePath);
  if (image.kind === 'absent') {
    await entry.verify(expected);
    // Awaiting the check above let other work run. From here to the deletion there is no await.
    entry.fence(expected);
    if (!expected) return;
    unlinkSync(entry.path);
    await syncDirectory(path.dirname(entry.path));
    return;
  }
  const before = expected ? Number(expected.stat.mode) : NEW_FILE_MODE;
  // An executable image adds the owner's bit and keeps the rest: 0o644 becomes 0o744. Otherwise
  // all execute bits go: 0o775 becomes 0o664. The masks also strip the file type that the status
  // carries in its mode.
  const mode = image.executable ? (before & PERMISSION_BITS) | OWNER_EXECUTES : before & READ_WRITE_BITS;
  await atomicWriteTextFile(entry.path, image.bytes, {
    authorize: entry.authorize,
    mode: process.platform === 'win32' ? undefined : mode,
    noClobber: expected === null,
    async verifyPublish() {
      await entry.verify(expected);
    },
    // Must stay synchronous, as it is the last look at the entry before the new content takes its
    // place.
    beforePublish: () => entry.fence(expected),
  });
}
