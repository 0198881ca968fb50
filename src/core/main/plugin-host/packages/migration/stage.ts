import { constants, type Stats, lstatSync } from 'node:fs';
import { copyFile, lstat, mkdir, open, readdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { PLUGIN_MIGRATION_LIMITS as LIMITS } from '#contracts/plugin-api/updates/limits.ts';
import { syncDirectory } from '../../../filesystem/durable/atomic-write.ts';
import { SAFE_READ_FLAGS } from '../../../filesystem/reads/authorized-open.ts';
import { readFileHandleChunksBounded } from '../../../filesystem/reads/bounded-read.ts';

/** A limit is passed. It ends the run, whatever the package would make of it. */
export class StageQuota extends Error {
  override readonly name = 'StageQuota';
}

/** The package is told, and may go on. */
export class MigrationCallRefusal extends Error {
  override readonly name = 'MigrationCallRefusal';
}

/**
 * A private copy of a plugin's files. Reads see the live data, writes change the copy. Paths have been checked, and one
 * call waits for the last one's end.
 */
export class MigrationStage {
  readonly #live: string;
  readonly #stage: string;
  #files = 0;
  #bytes = 0;

  constructor(dataDir: string, stageDir: string) {
    this.#live = dataDir;
    this.#stage = stageDir;
  }

  /** Links, and whatever else is no file, stay behind. */
  async copyNamespace(): Promise<void> {
    await mkdir(this.#stage, { recursive: true, mode: 0o700 });
    const root = lstatSync(this.#live, { throwIfNoEntry: false });
    if (root && !root.isDirectory()) throw new Error('linked namespace');
    if (root) await this.#copy(this.#live, this.#stage);
  }

  async read(relative: string): Promise<string | null> {
    const found = readableWithin(this.#live, relative);
    if (!found?.isFile()) return null;
    if (found.size > LIMITS.maxFileBytes) throw new StageQuota();
    await using file = await open(path.join(this.#live, relative), SAFE_READ_FLAGS);
    return Buffer.concat(await readFileHandleChunksBounded(file, LIMITS.maxFileBytes)).toString('utf8');
  }

  async list(relative: string): Promise<{ name: string; kind: 'file' | 'directory' }[]> {
    if (!readableWithin(this.#live, relative)?.isDirectory()) return [];
    const entries = (await readdir(path.join(this.#live, relative), { withFileTypes: true }))
      .filter((entry) => entry.isFile() || entry.isDirectory())
      .map((entry) => ({ name: entry.name, kind: entry.isFile() ? ('file' as const) : ('directory' as const) }));
    if (entries.length > LIMITS.maxListEntries) throw new StageQuota();
    return entries.sort((one, other) => one.name.localeCompare(other.name));
  }

  async write(relative: string, text: string): Promise<null> {
    const bytes = Buffer.byteLength(text);
    if (bytes > LIMITS.maxFileBytes) throw new StageQuota();
    const found = readableWithin(this.#stage, relative);
    if (found && !found.isFile()) throw new MigrationCallRefusal('not a file');
    this.#count(found ? 0 : 1, bytes - (found?.size ?? 0));
    const file = path.join(this.#stage, relative);
    await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
    // The copy of a file that is read-only can't be opened for writing.
    if (found) await rm(file);
    await writeFile(file, text, { mode: 0o600 });
    return null;
  }

  async remove(relative: string): Promise<boolean> {
    const found = readableWithin(this.#stage, relative);
    if (!found) return false;
    if (found.isDirectory()) throw new MigrationCallRefusal('a directory is not removed file by file');
    await rm(path.join(this.#stage, relative));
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
        await using file = await open(inner, process.platform === 'win32' ? 'r+' : 'r');
        await file.sync();
      }
    }
    await syncDirectory(directory);
  }

  async #copy(from: string, to: string): Promise<void> {
    for (const name of await readdir(from)) {
      const [source, copy] = [path.join(from, name), path.join(to, name)];
      const found = await lstat(source);
      if (found.isDirectory()) {
        await mkdir(copy, { mode: 0o700 });
        await this.#copy(source, copy);
      } else if (found.isFile()) {
        this.#count(1, found.size);
        await copyFile(source, copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
      }
    }
  }

  #count(files: number, bytes: number): void {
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
    if (!found?.isDirectory()) return undefined;
    current = path.join(current, segment);
    found = lstatSync(current, { throwIfNoEntry: false });
  }
  return found;
}
