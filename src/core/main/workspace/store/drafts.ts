/*
 * Stores drafts as UTF-8 files named by id, and lets a rewrite reuse byte ranges of the file it
 * replaces. A write returns the piece lengths and the file's status; the caller hands both back as
 * `before` when a later write keeps pieces. Reading cuts the file anew by size, so its pieces need
 * not match those lengths.
 */
import type { BigIntStats } from 'node:fs';
import { copyFile, mkdir, open, readdir, readFile, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { BulkText } from '#contracts/shared/shell/index.ts';
import { DRAFT_ID, type KeptDraftPieces } from '#contracts/shared/workspace/session.ts';
import { atomicWriteTextFile } from '../../filesystem/durable/atomic-write.ts';
import { isNotFound } from '../../filesystem/file-errors.ts';
import { isUnchangedFile } from '../../filesystem/reads/file-status.ts';
import { ORPHANED_DRAFT_MS } from './limits.ts';

const PIECE_BYTES = 1024 * 1024;

/** The pieces of which a draft was written, and its file as it was then. */
export interface StoredPieces {
  /**
   * In bytes and in file order: the running sum gives each piece's offset.
   */
  readonly lengths: readonly number[];
  readonly file: BigIntStats;
}

/** The unsaved texts of one project, a private file each. */
export class DraftFiles {
  readonly #directory: string;

  constructor(stateDirectory: string) {
    this.#directory = path.join(stateDirectory, 'drafts');
  }

  /** Replaces a draft, which may keep pieces of the one `before`. Refuses if another has taken that one's place. */
  async write(
    id: string,
    parts: readonly (Uint8Array | KeptDraftPieces)[],
    before?: StoredPieces,
  ): Promise<StoredPieces> {
    await mkdir(this.#directory, { recursive: true, mode: 0o700 });
    const hasKept = parts.some((part) => !(part instanceof Uint8Array));
    // Kept pieces are read into memory before the file is replaced. Without any, `before` is not
    // looked at.
    const earlier = hasKept ? await this.#pieces(id, before) : [];
    const pieces = parts.flatMap((part) => {
      if (part instanceof Uint8Array) return [part];
      // `to` is exclusive and an empty range is refused. With lengths 5, 3 and 4, from 1 to 3
      // yields bytes 5 to 12.
      if (part.from >= part.to || part.to > earlier.length) throw new RangeError('the draft has no such pieces');
      return earlier.slice(part.from, part.to);
    });
    await atomicWriteTextFile(this.#file(id), pieces, { mode: 0o600 });
    const file = await stat(this.#file(id), { bigint: true });
    return { lengths: pieces.map(({ byteLength }) => byteLength), file };
  }

  async #pieces(id: string, stored: StoredPieces | undefined): Promise<Uint8Array[]> {
    await using file = await open(this.#file(id));
    const status = await file.stat({ bigint: true });
    // Status and text come from one open handle, so a file renamed into place in between can't mix
    // the two.
    if (!stored || !isUnchangedFile(status, stored.file)) throw new Error('the stored draft is another one');
    const text = await file.readFile();
    let end = 0;
    return stored.lengths.map((length) => text.subarray(end, (end += length)));
  }

  async read(id: string): Promise<BulkText | null> {
    try {
      return new BulkText(characterPieces(await readFile(this.#file(id))));
    } catch (error) {
      // Only a missing file means no draft; other failures must not pass for one.
      if (isNotFound(error)) return null;
      throw error;
    }
  }

  async list(): Promise<readonly string[]> {
    const names = await readdir(this.#directory).catch(() => []);
    return names.map((name) => path.parse(name).name).filter((id) => DRAFT_ID.test(id));
  }

  async exists(id: string): Promise<boolean> {
    return stat(this.#file(id)).then(
      (status) => status.isFile(),
      () => false,
    );
  }

  /** One that is gone has nothing to copy. */
  async copyTo(other: DraftFiles, ids: readonly string[]): Promise<void> {
    await mkdir(other.#directory, { recursive: true, mode: 0o700 });
    for (const id of ids) {
      await copyFile(this.#file(id), other.#file(id)).catch((error: unknown) => {
        if (!isNotFound(error)) throw error;
      });
    }
  }

  async remove(ids: Iterable<string>): Promise<void> {
    // A failed removal is swallowed, so the remaining ids still go.
    await Promise.all([...ids].map((id) => rm(this.#file(id), { force: true }).catch(() => undefined)));
  }

  /** Removes drafts that no session names and that nobody touched for a long time. */
  async sweep(named: ReadonlySet<string>, now = Date.now()): Promise<void> {
    for (const id of await this.list()) {
      if (named.has(id)) continue;
      const status = await stat(this.#file(id)).catch(() => null);
      if (status && now - status.mtimeMs > ORPHANED_DRAFT_MS) await this.remove([id]);
    }
  }

  #file(id: string): string {
    // Draft paths are all built here, so a malformed id rejects even in `exists`, rather than
    // answering false.
    if (!DRAFT_ID.test(id)) throw new TypeError('a draft id must be a UUID');
    return path.join(this.#directory, `${id}.txt`);
  }
}

/** Cuts UTF-8 between characters. */
function characterPieces(bytes: Uint8Array): Uint8Array[] {
  const pieces: Uint8Array[] = [];
  for (let start = 0; start < bytes.length;) {
    let end = Math.min(start + PIECE_BYTES, bytes.length);
    // A byte of the form 10xxxxxx continues a character, so the cut moves back to its first byte.
    // A three-byte character at offset 1048575 thus goes whole into the second piece.
    while (end < bytes.length && (bytes[end]! & 0xc0) === 0x80) end -= 1;
    pieces.push(bytes.subarray(start, end));
    start = end;
  }
  return pieces;
}
