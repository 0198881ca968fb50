import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import type { FileAccess } from '../../filesystem/access/file-access.ts';
import { atomicWriteTextFile, syncDirectory } from '../../filesystem/durable/atomic-write.ts';
import { authorizeFor, controlOf, type PathFileActor } from '../../filesystem/effects/actor.ts';
import { conditionedTextPublication, readFileContentRevision } from '../../filesystem/effects/revisions.ts';
import { changedFileError, fileError } from '../../filesystem/file-errors.ts';
import { readAuthorizedFileBounded } from '../../filesystem/reads/authorized-read.ts';
import type { HistoryImage } from './history-image.ts';
import { MAX_LOCAL_HISTORY_SNAPSHOT_BYTES, MAX_RESTORATION_TOKENS, RESTORATION_TOKEN_MS } from './limits.ts';
import type { LocalHistoryStore } from './local-history-store.ts';

export interface RestorationPreview {
  readonly historyId: string;
  readonly token: string;
  /** "absence" deletes the file, "bytes" writes the saved ones. */
  readonly restores: 'absence' | 'bytes';
}

interface Prepared {
  readonly filePath: string;
  readonly image: HistoryImage;
  /** What the file holds now; null when there is none. */
  readonly revision: string | null;
  readonly expiresAt: number;
}

const EXECUTABLE = 0o100;

/** Restores checkpoints for one window: what the person was shown and confirmed, or nothing at all. */
export class HistoryImageRestoration {
  readonly #store: LocalHistoryStore;
  readonly #access: FileAccess;
  readonly #prepared = new Map<string, Prepared>();

  constructor(store: LocalHistoryStore, access: FileAccess) {
    this.#store = store;
    this.#access = access;
  }

  async preview(actor: PathFileActor, filePath: string, historyId: string): Promise<RestorationPreview | null> {
    const target = authorizeFor(this.#access, actor, 'write')(filePath);
    const image = await this.#store.readImage(target, historyId);
    if (!image) return null;
    const found = await readFileContentRevision(target, authorizeFor(this.#access, actor, 'read'), controlOf(actor));
    const token = randomUUID();
    const expiresAt = Date.now() + RESTORATION_TOKEN_MS;
    this.#prepared.set(token, { filePath: target, image, revision: found?.revision ?? null, expiresAt });
    if (this.#prepared.size > MAX_RESTORATION_TOKENS) this.#prepared.delete(this.#prepared.keys().next().value!);
    return { historyId, token, restores: image.kind === 'absent' ? 'absence' : 'bytes' };
  }

  /** Keeps the present content in the history first. A file that changed since the preview stays as it is. */
  async restore(actor: PathFileActor, token: string): Promise<void> {
    const prepared = this.#prepared.get(token);
    this.#prepared.delete(token);
    if (!prepared || prepared.expiresAt < Date.now()) throw fileError('ESTALE', 'The preview is no longer valid');
    const { filePath, image, revision } = prepared;
    await this.#store.pushImage(filePath, await this.#presentImage(actor, filePath, revision));
    await mutateHistoryFileImage(this.#access, actor, filePath, revision, image);
  }

  async #presentImage(actor: PathFileActor, filePath: string, revision: string | null): Promise<HistoryImage> {
    if (revision === null) return { kind: 'absent' };
    const authorize = authorizeFor(this.#access, actor, 'read');
    const limit = MAX_LOCAL_HISTORY_SNAPSHOT_BYTES;
    const { bytes, stat } = await readAuthorizedFileBounded(filePath, authorize, limit, controlOf(actor));
    return { kind: 'bytes', executable: (stat.mode & EXECUTABLE) !== 0, bytes };
  }
}

/** Makes a file equal to an image, provided that it still holds the expected content; null expects no file. */
export async function mutateHistoryFileImage(
  access: FileAccess,
  actor: PathFileActor,
  filePath: string,
  expectedRevision: string | null,
  image: HistoryImage,
): Promise<void> {
  if (actor.pluginId !== undefined) throw changedFileError(filePath);
  const authorize = authorizeFor(access, actor, 'write');
  const control = controlOf(actor);
  const checks =
    expectedRevision === null ? null : conditionedTextPublication(filePath, expectedRevision, authorize, control);
  if (image.kind === 'bytes') {
    const mode = image.executable ? 0o700 : undefined;
    await atomicWriteTextFile(filePath, image.bytes, { authorize, mode, noClobber: checks === null, ...checks });
    return;
  }
  if (checks === null) {
    if (await readFileContentRevision(filePath, authorize, control)) throw changedFileError(filePath);
    return;
  }
  await checks.verifyPublish?.();
  checks.beforePublish?.();
  await rm(filePath);
  await syncDirectory(path.dirname(filePath));
}
