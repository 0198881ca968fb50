/*
 * Gives a migration its file access without changing the live directory. `copyNamespace` comes
 * first and `flush` last; in between, `read` and `list` go to the live files while `write`,
 * `append` and `remove` go to the stage, so a package never reads back what it has written. The
 * copying and the later changes share one count of files and bytes, and passing a limit throws
 * `StageQuota`. Before a call touches a path, `readableWithin` walks it from the root, so that
 * nothing is reached through a link.
 */
import {
  appendFileSync,
  closeSync,
  constants,
  type Stats,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { copyFile, lstat, mkdir, open, readdir } from 'node:fs/promises';
import path from 'node:path';
import { PLUGIN_MIGRATION_LIMITS as LIMITS } from '#contracts/plugin-api/updates/limits.ts';
import type { MigrationPiece } from '#contracts/plugin-api/updates/migration-protocol.ts';
import { syncDirectory } from '../../../filesystem/durable/atomic-write.ts';
import { SAFE_READ_FLAGS } from '../../../filesystem/reads/authorized-open.ts';

/** A limit is passed. It ends the run, whatever the package would make of it. */
export class StageQuota extends Error {
  override readonly name = 'StageQuota';
}

/** The package is told, and may go on. */
export class MigrationCallRefusal extends Error {
  override readonly name = 'MigrationCallRefusal';
}

/** A private copy of a plugin's files. Reads see the live data, writes change the copy. Paths have been checked. */
export class MigrationStage {
  readonly #live: string;
  readonly #stage: string;
  /**
   * What the stage holds at the moment, copied files included. Directories are not counted.
   */
  #files = 0;
  #bytes = 0;

  constructor(dataDir: string, stageDir: string) {
    this.#live = dataDir;
    this.#stage = stageDir;
  }

  /** Links, and whatever else is no file, stay behind. */
  async copyNamespace(): Promise<void> {
    // Made even when there is no live data, because the publisher takes a missing stage for one
    // that is already in place.
    await mkdir(this.#stage, { recursive: true, mode: 0o700 });
    // `lstat` doesn't follow a link, so a linked data directory is an error here and not copied
    // from elsewhere.
    const root = lstatSync(this.#live, { throwIfNoEntry: false });
    if (root && !root.isDirectory()) throw new Error('linked namespace');
    if (root) await this.#copy(this.#live, this.#stage);
  }

  /**
   * Positions count bytes. With pieces of 4 bytes, `abcé` (5 bytes) gives `abc` and `next` 3, then
   * `é` and null.
   */
  read(relative: string, position: number): MigrationPiece | null {
    const found = readableWithin(this.#live, relative);
    if (!found?.isFile()) return null;
    if (found.size > LIMITS.maxFileBytes) throw new StageQuota();
    // The buffer is not cleared, so only the bytes that were read may become text. A position past
    // the end gives an empty last piece.
    const piece = Buffer.allocUnsafe(Math.min(LIMITS.pieceCharacters, Math.max(found.size - position, 0)));
    const descriptor = openSync(path.join(this.#live, relative), SAFE_READ_FLAGS);
    let bytesRead: number;
    try {
      bytesRead = readSync(descriptor, piece, 0, piece.length, position);
    } finally {
      closeSync(descriptor);
    }
    // Zero bytes also end a file that has shrunk since the `lstat`; otherwise `next` would stay
    // the same for ever.
    const isLast = bytesRead === 0 || position + bytesRead >= found.size;
    // The last piece is not cut, as no further piece could complete a broken character at the end
    // of the file.
    const end = isLast ? bytesRead : endOfWholeCharacters(piece.subarray(0, bytesRead));
    return { text: piece.toString('utf8', 0, end), next: isLast ? null : position + end };
  }

  list(relative: string): { name: string; kind: 'file' | 'directory' }[] {
    if (!readableWithin(this.#live, relative)?.isDirectory()) return [];
    const entries = readdirSync(path.join(this.#live, relative), { withFileTypes: true })
      .filter((entry) => entry.isFile() || entry.isDirectory())
      .map((entry) => ({ name: entry.name, kind: entry.isFile() ? ('file' as const) : ('directory' as const) }));
    if (entries.length > LIMITS.maxListEntries) throw new StageQuota();
    return entries.sort((one, other) => one.name.localeCompare(other.name));
  }

  write(relative: string, text: string): null {
    const bytes = Buffer.byteLength(text);
    if (bytes > LIMITS.maxFileBytes) throw new StageQuota();
    const found = readableWithin(this.#stage, relative);
    if (found && !found.isFile()) throw new MigrationCallRefusal('not a file');
    // Counted before the disk is touched, and only by the difference: 30 bytes in place of 100
    // count as -70 and no new file.
    this.#count(found ? 0 : 1, bytes - (found?.size ?? 0));
    const file = path.join(this.#stage, relative);
    mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
    // The copy of a file that is read-only can't be opened for writing.
    if (found) rmSync(file);
    writeFileSync(file, text, { mode: 0o600 });
    return null;
  }

  /** To a file that was just written. */
  append(relative: string, text: string): null {
    const found = readableWithin(this.#stage, relative);
    if (!found?.isFile()) throw new MigrationCallRefusal('not a file');
    const bytes = Buffer.byteLength(text);
    // The limit is for the whole file, so it can't be passed in small pieces.
    if (found.size + bytes > LIMITS.maxFileBytes) throw new StageQuota();
    this.#count(0, bytes);
    appendFileSync(path.join(this.#stage, relative), text);
    return null;
  }

  remove(relative: string): boolean {
    const found = readableWithin(this.#stage, relative);
    if (!found) return false;
    if (found.isDirectory()) throw new MigrationCallRefusal('a directory is not removed file by file');
    rmSync(path.join(this.#stage, relative));
    // Lower counts can't pass a limit, so counting after the removal is fine.
    this.#count(-1, -found.size);
    return true;
  }

  /** Files, and then their folders: the rename that publishes the stage must not outlast its content. */
  async flush(directory = this.#stage): Promise<void> {
    for (const entry of await readdir(directory, { withFileTypes: true })) {
      const inner = path.join(directory, entry.name);
      if (entry.isDirectory()) {
        await this.flush(inner);
      } else {
        // The stage has only files and directories, since links were not copied. Windows flushes
        // only through a handle that may write.
        await using file = await open(inner, process.platform === 'win32' ? 'r+' : 'r');
        await file.sync();
      }
    }
    await syncDirectory(directory);
  }

  /**
   * The caller has made `to` already.
   */
  async #copy(from: string, to: string): Promise<void> {
    for (const name of await readdir(from)) {
      const [source, copy] = [path.join(from, name), path.join(to, name)];
      const found = await lstat(source);
      if (found.isDirectory()) {
        await mkdir(copy, { mode: 0o700 });
        await this.#copy(source, copy);
      } else if (found.isFile()) {
        // Before the copying, so that too much data ends the run before it fills the disk.
        this.#count(1, found.size);
        // Fails on a file that is already there, and shares the blocks where the file system can
        // clone.
        await copyFile(source, copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
      }
    }
  }

  #count(files: number, bytes: number): void {
    // Both are checked before either changes. Reaching a limit exactly is allowed.
    if (this.#files + files > LIMITS.maxStageFiles || this.#bytes + bytes > LIMITS.maxStageBytes) {
      throw new StageQuota();
    }
    this.#files += files;
    this.#bytes += bytes;
  }
}

/** What is at the path, unless the way there leads through anything but real directories. */
function readableWithin(root: string, relative: string): Stats | undefined {
  let current = root;
  let found = lstatSync(current, { throwIfNoEntry: false });
  for (const segment of relative.split('/')) {
    // For `a/b` with `a` a link, the walk stops here before `b` is looked at.
    if (!found?.isDirectory()) return undefined;
    current = path.join(current, segment);
    found = lstatSync(current, { throwIfNoEntry: false });
  }
  // The last segment may itself be a link or something else, so callers still check its kind.
  return found;
}

/** Before a character of UTF-8 of which only the beginning is there. */
function endOfWholeCharacters(bytes: Buffer): number {
  // Three bytes are enough, as a character has at most four and an incomplete one lacks at least
  // one.
  for (let back = 1; back <= 3 && back <= bytes.length; back += 1) {
    const byte = bytes[bytes.length - back]!;
    if (byte < 0x80) break;
    if (byte < 0xc0) continue;
    const length = byte >= 0xf0 ? 4 : byte >= 0xe0 ? 3 : 2;
    // Ending in E2 82, the lead byte is 2 back but needs 3, so both are left for the next piece.
    // With E2 82 AC nothing is cut.
    return length > back ? bytes.length - back : bytes.length;
  }
  // Reached after plain ASCII, and after a complete character of four bytes, whose lead lies
  // beyond the three looked at.
  return bytes.length;
}
