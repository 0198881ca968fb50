import { randomUUID } from 'node:crypto';
import { existsSync, mkdtempSync } from 'node:fs';
import { lstat, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';

import { t } from '#contracts/shared/i18n/translation.ts';

import { isProcessAlive } from '../../platform/process/process-alive.ts';
import type { FileAccess } from '../access/file-access.ts';
import { tellingPath } from '../displayable-error.ts';
import { fileError } from '../file-errors.ts';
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
  removeOrphans().catch((error: unknown) => console.error('[files] copies of removed files stay behind:', error));
  return mkdtempSync(path.join(tmpdir(), `vorn-removed-${process.pid}-`));
}

/** An application that was killed leaves its copies behind. */
async function removeOrphans(): Promise<void> {
  for (const name of await readdir(tmpdir())) {
    const [, owner] = /^vorn-removed-(\d+)-/.exec(name) ?? [];
    if (owner === undefined || isProcessAlive(Number(owner))) continue;
    const orphan = path.join(tmpdir(), name);
    const status = await lstat(orphan).catch(() => null);
    // Another user could have the removal of a directory end in one of this user's.
    if (status?.uid === (process.getuid?.() ?? 0)) await rm(orphan, { recursive: true, force: true });
  }
}
