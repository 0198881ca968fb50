/*
 * Restores a checkpoint in two steps joined by a one-time token. The preview loads the saved image
 * and records the state of the file, and the confirmation checks that state, stores the present
 * content as a new checkpoint and then changes the file. Prepared restorations live in memory
 * alone, so their tokens end with this object.
 */
import { randomUUID } from 'node:crypto';
import type { FileAccess } from '../../filesystem/access/file-access.ts';
import { authorizeFor, type PathFileActor } from '../../filesystem/effects/actor.ts';
import { fileError } from '../../filesystem/file-errors.ts';
import type { HistoryImage } from './history-image.ts';
import { MAX_RESTORATION_TOKENS, RESTORATION_TOKEN_MS } from './limits.ts';
import type { LocalHistoryStore } from './local-history-store.ts';
import { type ExpectedFile, HistoryFileEntry, mutateHistoryFileImage, OWNER_EXECUTES } from './mutate-image.ts';

export interface RestorationPreview {
  readonly historyId: string;
  readonly token: string;
  /** "absence" deletes the file, "bytes" writes the saved ones. */
  readonly restores: 'absence' | 'bytes';
}

interface Prepared {
  readonly filePath: string;
  readonly image: HistoryImage;
  /** Null when no regular file stands there. */
  readonly expected: ExpectedFile | null;
  readonly expiresAt: number;
}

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
    const entry = new HistoryFileEntry(this.#access, actor, filePath);
    const stat = entry.status();
    // A folder or a link also gives null here, but null later demands an empty place, so
    // confirming over one of them throws.
    const expected = stat?.isFile() ? { stat, digest: (await entry.read()).digest } : null;
    const token = randomUUID();
    const expiresAt = Date.now() + RESTORATION_TOKEN_MS;
    this.#prepared.set(token, { filePath: entry.path, image, expected, expiresAt });
    // A Map iterates in insertion order, so the first key is the oldest preview. One is added per
    // call, so removing one is enough: the 17th pushes out the first.
    if (this.#prepared.size > MAX_RESTORATION_TOKENS) this.#prepared.delete(this.#prepared.keys().next().value!);
    return { historyId, token, restores: image.kind === 'absent' ? 'absence' : 'bytes' };
  }

  /** Keeps the present content in the history first. A file that changed since the preview stays as it is. */
  async restore(actor: PathFileActor, token: string): Promise<void> {
    const prepared = this.#prepared.get(token);
    // Spent before the first await, so two confirmations of one token can't both go on, and a
    // failed one needs a new preview.
    this.#prepared.delete(token);
    if (!prepared || prepared.expiresAt < Date.now()) throw fileError('ESTALE', 'The preview is no longer valid');
    const { filePath, image, expected } = prepared;
    const entry = new HistoryFileEntry(this.#access, actor, filePath);
    const bytes = await entry.verify(expected);
    const executable = (Number(expected?.stat.mode ?? 0) & OWNER_EXECUTES) !== 0;
    // This comes before the change: if the store refuses the present content, for instance because
    // it is too large, the error leaves the file as it was.
    await this.#store.pushImage(filePath, bytes ? { kind: 'bytes', executable, bytes } : { kind: 'absent' });
    // Storing took time, so the expected state goes along to be checked again.
    await mutateHistoryFileImage(this.#access, actor, filePath, expected, image);
  }
}
