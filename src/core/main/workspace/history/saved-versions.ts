import { existsSync, lstatSync } from 'node:fs';
import type { LongText } from '#contracts/shared/channels/long-text.ts';
import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import type { WrittenFile } from '#contracts/shared/files/file-records.ts';
import type { FileAccess } from '../../filesystem/access/file-access.ts';
import { foundString, readDecodedFile } from '../../filesystem/codec/read-text.ts';
import { authorizeEntryFor, authorizeFor, controlOf, type PathFileActor } from '../../filesystem/effects/actor.ts';
import { readAuthorizedFileValue } from '../../filesystem/reads/authorized-read.ts';
import { isCredentialFile } from './credential-files.ts';
import { MAX_LOCAL_HISTORY_SNAPSHOT_BYTES } from './limits.ts';
import type { LocalHistoryStore } from './local-history-store.ts';

/** A text that a person stores in a file. */
export interface TextSave {
  readonly actor: PathFileActor;
  readonly path: string;
  readonly text: LongText;
  readonly encoding?: FileEncoding | undefined;
  /** What the file holds if the save succeeds. */
  readonly expectedRevision?: string | undefined;
}

export interface SavedVersionsPorts {
  readonly store: Pick<LocalHistoryStore, 'push' | 'moved'>;
  readonly access: FileAccess;
  readonly enabled: () => boolean;
}

interface FormerText {
  readonly path: string;
  readonly text: string;
  readonly writtenAt: number;
}

/** Keeps in the history what a person's saves write, and what they replace. */
export class SavedVersions {
  readonly #ports: SavedVersionsPorts;
  /** The revisions that saves left in the files: their texts are kept already, as the person saw them. */
  readonly #written = new Map<string, string>();

  constructor(ports: SavedVersionsPorts) {
    this.#ports = ports;
  }

  /** Carries out a save. Versions that can't be kept never keep a text from being saved. */
  async keep(save: TextSave, write: () => Promise<WrittenFile>): Promise<WrittenFile> {
    const { access, enabled } = this.#ports;
    const path = access.assert(save.path);
    const former = await this.#formerText(save);
    const written = await write();
    if (!enabled()) return written;
    this.#written.set(path, written.contentRevision);
    if (former) this.#push(path, former.text, former.writtenAt);
    this.#push(path, save.text);
    return written;
  }

  /** Carries out what takes a file away, or its text. */
  async keepReplaced<Answer>(replaced: Omit<TextSave, 'text'>, act: () => Promise<Answer>): Promise<Answer> {
    const former = await this.#formerText(replaced);
    const answer = await act();
    if (former) this.#push(former.path, former.text, former.writtenAt);
    return answer;
  }

  /** Carries out a move of a file or folder, which takes its versions along. */
  async keepMoved(actor: PathFileActor, from: string, to: string, act: () => Promise<void>): Promise<void> {
    const authorize = authorizeEntryFor(this.#ports.access, actor);
    const oldPath = authorize(from);
    await act();
    const report = (error: unknown): void => console.error(`[history] the versions of ${oldPath} stay behind:`, error);
    try {
      // What was moved is moved, also for a window that is gone by now.
      const newPath = this.#ports.access.assertEntry(to);
      // An edit may leave a file where it is because another has the name.
      if (existsSync(oldPath) && oldPath.toLowerCase() !== newPath.toLowerCase()) return;
      this.#ports.store.moved(oldPath, newPath, lstatSync(newPath).isDirectory()).catch(report);
    } catch (error) {
      report(error);
    }
  }

  #push(path: string, text: LongText, writtenAt?: number): void {
    this.#ports.store
      .push(path, text, writtenAt)
      .catch((error: unknown) => console.error(`[history] no version of ${path} was kept:`, error));
  }

  /** What stands in the file; undefined when that is no text, or none that the history takes. */
  async #formerText(replaced: Omit<TextSave, 'text'>): Promise<FormerText | undefined> {
    const { actor, path, encoding, expectedRevision } = replaced;
    if (!this.#ports.enabled() || isCredentialFile(path)) return undefined;
    const control = controlOf(actor);
    const limit = MAX_LOCAL_HISTORY_SNAPSHOT_BYTES;
    try {
      const authorize = authorizeFor(this.#ports.access, actor, 'read');
      const known = this.#written.get(authorize(path));
      if (known !== undefined && known === expectedRevision) return undefined;
      const {
        path: canonical,
        stat,
        value,
      } = await readAuthorizedFileValue(path, authorize, limit, control, (handle) =>
        readDecodedFile(handle, limit, control),
      );
      if (value.form.lossy || value.form.revision === known) return undefined;
      // Every text fits a code page: which one it is the person knows better.
      const isGuess = value.form.encoding === 'windows1251' && encoding !== undefined && !encoding.startsWith('utf');
      const form = isGuess ? { ...value.form, encoding } : value.form;
      const text = await foundString({ ...value, form }, control);
      return { path: canonical, text, writtenAt: Math.floor(stat.mtimeMs) };
    } catch {
      // There is no file yet, or a large one; what else is wrong with it the save tells.
      return undefined;
    }
  }
}
