import { mkdir, readdir, readFile, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { BulkText } from '#contracts/shared/shell/index.ts';
import { DRAFT_ID } from '#contracts/shared/workspace/session.ts';
import { atomicWriteTextFile } from '../../filesystem/durable/atomic-write.ts';
import { isNotFound } from '../../filesystem/file-errors.ts';
import { ORPHANED_DRAFT_MS } from './limits.ts';

const PIECE_BYTES = 1024 * 1024;

/** The unsaved texts of one project, a private file each. */
export class DraftFiles {
  readonly #directory: string;

  constructor(stateDirectory: string) {
    this.#directory = path.join(stateDirectory, 'drafts');
  }

  async write(id: string, pieces: readonly Uint8Array[]): Promise<void> {
    await mkdir(this.#directory, { recursive: true, mode: 0o700 });
    await atomicWriteTextFile(this.#file(id), pieces, { mode: 0o600 });
  }

  async read(id: string): Promise<BulkText | null> {
    try {
      return new BulkText(characterPieces(await readFile(this.#file(id))));
    } catch (error) {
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

  async remove(ids: Iterable<string>): Promise<void> {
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
    if (!DRAFT_ID.test(id)) throw new TypeError('a draft id must be a UUID');
    return path.join(this.#directory, `${id}.txt`);
  }
}

/** Cuts UTF-8 between characters. */
function characterPieces(bytes: Uint8Array): Uint8Array[] {
  const pieces: Uint8Array[] = [];
  for (let start = 0; start < bytes.length;) {
    let end = Math.min(start + PIECE_BYTES, bytes.length);
    while (end < bytes.length && (bytes[end]! & 0xc0) === 0x80) end -= 1;
    pieces.push(bytes.subarray(start, end));
    start = end;
  }
  return pieces;
}
