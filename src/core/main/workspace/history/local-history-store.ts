import { createHash, randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rename, rm, stat, utimes } from 'node:fs/promises';
import path from 'node:path';
import { type LongText, textBytes, textPieces } from '#contracts/shared/channels/long-text.ts';
import { retargetPath } from '#core/shared/files/moved-path.ts';
import { atomicWriteTextFile } from '../../filesystem/durable/atomic-write.ts';
import { fileError } from '../../filesystem/file-errors.ts';
import { isInsideFsPath, normalizeFsPath } from '../../platform/paths/comparable-path.ts';
import { isCredentialFile } from './credential-files.ts';
import { decodeLocalHistoryImage, encodeLocalHistoryImage, type HistoryImage } from './history-image.ts';
import { MAX_LOCAL_HISTORY_SNAPSHOT_BYTES } from './limits.ts';

export interface HistoryEntry {
  readonly id: string;
  /** Milliseconds since the epoch. */
  readonly time: number;
  readonly size: number;
}

const SNAPSHOT = '.snapshot';
/** Names the file, for a person who looks into the directories and for folders that move. */
const SOURCE = 'source.json';
const ID = /^[\w-]+$/;
const IMAGE = 'image-';
const DAY_MS = 24 * 60 * 60 * 1000;

const timeOf = (id: string): number => Number.parseInt(id.replace(IMAGE, '').split('-')[0] ?? '', 36);
const inOrder = (one: string, other: string): number => timeOf(one) - timeOf(other) || (one < other ? -1 : 1);

/**
 * Earlier versions of the files that a person saves: a private directory for each file, a file for each
 * version. Old versions go when there are too many of one file, or when nobody saved it for a long time.
 */
export class LocalHistoryStore {
  readonly #root: string;
  readonly #limit: () => number;
  #lastTime = 0;
  #sequence = 0;
  /** Ends when the versions of all texts saved so far are stored. */
  #stored: Promise<void> = Promise.resolve();

  constructor(root: string, limit: () => number) {
    this.#root = root;
    this.#limit = limit;
  }

  /**
   * Keeps a text, unless it is the newest version already, too large, or of a credential file. One that was written
   * earlier takes its place in time, but always after the versions that are there, whatever the clock said then.
   */
  push(filePath: string, content: LongText, writtenAt = Date.now()): Promise<void> {
    return this.#inTurn(() => this.#push(filePath, content, writtenAt));
  }

  /** A file, or a folder with all its files, has another path now: the versions go along. */
  moved(oldPath: string, newPath: string, isFolder: boolean): Promise<void> {
    return this.#inTurn(async () => {
      if (!isFolder) return await this.#follow(oldPath, newPath);
      // One after the other: there may be more than the system lets a process open at once.
      for (const directory of await this.#directories()) {
        const source = await sourceOf(directory);
        if (source !== undefined && isInsideFsPath(source, oldPath))
          await this.#follow(source, retargetPath(source, oldPath, newPath));
      }
    });
  }

  /** Waits for the versions that are being stored. */
  settle(): Promise<void> {
    return this.#stored;
  }

  #inTurn<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    const done = this.#stored.then(work);
    const settled = (): void => undefined;
    this.#stored = done.then(settled, settled);
    return done;
  }

  /** Versions that another file left at the new path stay among them. */
  async #follow(oldPath: string, newPath: string): Promise<void> {
    const before = this.#directoryFor(oldPath);
    const ids = await snapshotIds(before);
    if (ids.length === 0 || before === this.#directoryFor(newPath) || isCredentialFile(newPath)) return;
    const directory = await this.#ensureDirectory(newPath);
    for (const id of ids) await rename(path.join(before, id + SNAPSHOT), path.join(directory, id + SNAPSHOT));
    await removeWhole(before);
  }

  async #push(filePath: string, content: LongText, writtenAt: number): Promise<void> {
    if (isCredentialFile(filePath) || textBytes(content) > MAX_LOCAL_HISTORY_SNAPSHOT_BYTES) return;
    const pieces = textPieces(content);
    const directory = await this.#ensureDirectory(filePath);
    const ids = await snapshotIds(directory);
    const newest = ids.findLast((id) => !id.startsWith(IMAGE));
    if (newest !== undefined) {
      const stored = await readFile(path.join(directory, newest + SNAPSHOT)).catch(() => null);
      if (stored?.equals(Buffer.concat(pieces))) {
        // The retention period begins anew, as with a version that is added.
        await utimes(directory, new Date(), new Date());
        return;
      }
    }
    await this.#store(directory, ids, this.#newTextId(timeAfter(ids, writtenAt)), pieces);
  }

  /** Keeps the exact bytes of a file, or that there was none. */
  async pushImage(filePath: string, image: HistoryImage): Promise<string> {
    if (isCredentialFile(filePath)) throw fileError('EPERM', 'local_history_image_refused');
    const text = encodeLocalHistoryImage(image);
    // A move that is under way removes the directory.
    return await this.#inTurn(async () => {
      const directory = await this.#ensureDirectory(filePath);
      const ids = await snapshotIds(directory);
      const id = `${IMAGE}${timeAfter(ids, Date.now()).toString(36)}-${randomUUID().slice(0, 8)}`;
      await this.#store(directory, ids, id, [Buffer.from(text)]);
      return id;
    });
  }

  /** The newest first. */
  async list(filePath: string): Promise<HistoryEntry[]> {
    await this.#stored;
    const directory = this.#directoryFor(filePath);
    const ids = await snapshotIds(directory);
    const entries = ids.map(async (id): Promise<HistoryEntry[]> => {
      const status = await stat(path.join(directory, id + SNAPSHOT)).catch(() => null);
      return status ? [{ id, time: timeOf(id), size: status.size }] : [];
    });
    return (await Promise.all(entries)).flat().toReversed();
  }

  /** A version as text; null when there is none, or none that is text. */
  async read(filePath: string, id: string): Promise<string | null> {
    const image = await this.readImage(filePath, id);
    if (image?.kind !== 'bytes') return null;
    try {
      return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(image.bytes);
    } catch {
      return null;
    }
  }

  async readImage(filePath: string, id: string): Promise<HistoryImage | null> {
    if (!ID.test(id)) return null;
    const bytes = await readFile(path.join(this.#directoryFor(filePath), id + SNAPSHOT)).catch(() => null);
    if (!bytes) return null;
    return id.startsWith(IMAGE)
      ? decodeLocalHistoryImage(bytes.toString())
      : { kind: 'bytes', executable: false, bytes };
  }

  /**
   * Removes the histories of files that nobody saved within the retention period. A file that is gone keeps
   * its versions for as long: they may be all that is left of it.
   */
  async sweep(now: number, retentionDays: number): Promise<{ readonly removed: number; readonly keptBytes: number }> {
    const cutOff = now - retentionDays * DAY_MS;
    let removed = 0;
    let keptBytes = 0;
    for (const directory of await this.#directories()) {
      const newest = (await snapshotIds(directory)).at(-1);
      if (newest === undefined) continue;
      const status = await stat(directory).catch(() => null);
      const savedAt = Math.max(timeOf(newest), status?.mtimeMs ?? 0);
      const isRemoved = savedAt < cutOff && (await removeWhole(directory));
      if (isRemoved) removed += 1;
      else keptBytes += await sizeOf(directory);
    }
    return { removed, keptBytes };
  }

  async usage(): Promise<{ readonly files: number; readonly bytes: number }> {
    const sizes = await Promise.all((await this.#directories()).map(sizeOf));
    const used = sizes.filter((size) => size > 0);
    return { files: used.length, bytes: used.reduce((sum, size) => sum + size, 0) };
  }

  async clear(): Promise<void> {
    await rm(this.#root, { recursive: true, force: true });
  }

  async #store(directory: string, ids: readonly string[], id: string, pieces: readonly Uint8Array[]): Promise<void> {
    await atomicWriteTextFile(path.join(directory, id + SNAPSHOT), pieces, { mode: 0o600 });
    const all = [...ids, id].sort(inOrder);
    const surplus = all.slice(0, Math.max(0, all.length - Math.max(1, this.#limit())));
    await Promise.all(surplus.map((old) => rm(path.join(directory, old + SNAPSHOT), { force: true }).catch(() => {})));
  }

  #newTextId(time: number): string {
    this.#sequence = time === this.#lastTime ? this.#sequence + 1 : 0;
    this.#lastTime = time;
    return [time.toString(36), this.#sequence.toString(36).padStart(4, '0'), randomUUID().slice(0, 8)].join('-');
  }

  #directoryFor(filePath: string): string {
    return path.join(this.#root, createHash('sha256').update(normalizeFsPath(filePath)).digest('hex').slice(0, 40));
  }

  async #ensureDirectory(filePath: string): Promise<string> {
    const directory = this.#directoryFor(filePath);
    const created = await mkdir(directory, { recursive: true, mode: 0o700 });
    if (created !== undefined)
      await atomicWriteTextFile(path.join(directory, SOURCE), JSON.stringify({ path: filePath }), {
        mode: 0o600,
      });
    return directory;
  }

  async #directories(): Promise<string[]> {
    const entries = await readdir(this.#root, { withFileTypes: true }).catch(() => []);
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => path.join(this.#root, name));
  }
}

/** The file whose versions a directory holds. */
async function sourceOf(directory: string): Promise<string | undefined> {
  try {
    const source = JSON.parse(await readFile(path.join(directory, SOURCE), 'utf8')) as { path?: unknown } | null;
    return typeof source?.path === 'string' ? source.path : undefined;
  } catch {
    return undefined;
  }
}

/** The oldest first; none where there is no directory. */
async function snapshotIds(directory: string): Promise<string[]> {
  const names = await readdir(directory).catch(() => []);
  return names
    .filter((name) => name.endsWith(SNAPSHOT))
    .map((name) => name.slice(0, -SNAPSHOT.length))
    .sort(inOrder);
}

/** A new version never stands before the ones that are there: as the oldest it would go at once. */
function timeAfter(ids: readonly string[], writtenAt: number): number {
  const latest = ids.at(-1);
  return Math.max(latest === undefined ? 0 : timeOf(latest) + 1, Math.min(writtenAt, Date.now()));
}

async function sizeOf(directory: string): Promise<number> {
  const statuses = (await snapshotIds(directory)).map((id) =>
    stat(path.join(directory, id + SNAPSHOT)).catch(() => null),
  );
  return (await Promise.all(statuses)).reduce((sum, status) => sum + (status?.size ?? 0), 0);
}

const removeWhole = (directory: string): Promise<boolean> =>
  rm(directory, { recursive: true }).then(
    () => true,
    () => false,
  );
