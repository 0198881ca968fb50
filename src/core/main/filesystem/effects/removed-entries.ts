import { randomUUID } from 'node:crypto';
import { existsSync, mkdtempSync } from 'node:fs';
import { lstat, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';

import { t } from '#contracts/shared/i18n/translation.ts';

import type { FileAccess } from '../access/file-access.ts';
import { tellingPath } from '../displayable-error.ts';
import { fileError } from '../file-errors.ts';
import { temporaryPrefix } from '../temporary-folders.ts';
import { type PathFileActor, assertPathFileCurrent, authorizeEntryFor } from './actor.ts';
import { copyEntry } from './copy-path.ts';
import { assertNoRoot, type PathFileEffects } from './path-file-effects.ts';

interface RemovedEntry {
  readonly path: string;
  readonly copy: string;
}

/**
 * Files and folders that edits removed whole. They lie in the system's trash; a copy of each brings it back without the
 * person's help, for as long as the window lives.
 */
export class RemovedEntries {
  readonly #entries = new Map<string, RemovedEntry>();
  #directory: string | null = null;

  /** Answers the id by which `restore` knows the entry. Without `recursive` a folder must be empty. */
  async remove(
    effects: PathFileEffects,
    access: FileAccess,
    actor: PathFileActor,
    target: string,
    recursive: boolean,
  ): Promise<string> {
    const source = authorizeEntryFor(access, actor)(target);
    assertNoRoot(access, source);
    if (!recursive && (await lstat(source)).isDirectory() && (await readdir(source)).length > 0) {
      throw fileError('ENOTEMPTY', t('ipcErrors.folderNotEmpty', { path: target }));
    }
    // The system clears its temporary directory of what rested for days.
    if (this.#directory === null || !existsSync(this.#directory)) this.#directory = makeDirectory();
    const id = randomUUID();
    const copy = path.join(this.#directory, id);
    await copyEntry(source, copy, () => assertPathFileCurrent(actor));
    try {
      await effects.trash(actor, target);
    } catch (error) {
      await rm(copy, { recursive: true, force: true });
      throw error;
    }
    this.#entries.set(id, { path: target, copy });
    return id;
  }

  /** Puts an entry back to its old path, where nothing may stand. Folders above it that are gone come back empty. */
  async restore(effects: PathFileEffects, access: FileAccess, actor: PathFileActor, id: string): Promise<void> {
    const entry = this.#entries.get(id);
    if (!entry) throw fileError('ENOENT', t('ipcErrors.removedEntryGone'));
    const restored = async (): Promise<void> => {
      await effects.createFolderOf(actor, entry.path);
      const destination = authorizeEntryFor(access, actor)(entry.path);
      await copyEntry(entry.copy, destination, () => assertPathFileCurrent(actor));
    };
    await tellingPath(restored(), entry.path);
  }

  async dispose(): Promise<void> {
    this.#entries.clear();
    if (this.#directory !== null) await rm(this.#directory, { recursive: true, force: true });
  }
}

/** Only this user can read it. */
function makeDirectory(): string {
  return mkdtempSync(path.join(tmpdir(), temporaryPrefix('removed')));
}
