/** One save of a document, as its caller carries it out. */
export interface SaveOperation<Written> {
  /** Writes the text that the document had when the save was asked for. */
  write(): Promise<Written>;
  onPersisted?(written: Written): void | Promise<void>;
  /** Runs only when nothing was typed since the save was asked for. */
  onClean?(): void;
}

export type SaveResult =
  | { readonly status: 'saved'; readonly revision: number }
  /** The disk has an earlier text than the editor. */
  | { readonly status: 'stale'; readonly savedRevision: number; readonly currentRevision: number }
  /** The document was closed before the save was over. */
  | { readonly status: 'removed' };

interface Entry {
  revision: number;
  /** The end of the last save in the queue; never rejects. */
  tail: Promise<unknown>;
}

/**
 * Counts the edits of every open document and runs its saves one after another. The revision is the window's own count
 * of edits, not the file's revision on disk.
 */
export class DocumentPersistenceController {
  readonly #entries = new Map<string, Entry>();
  #disposed = false;

  register(documentId: string): void {
    if (this.#disposed) throw new Error('DocumentPersistenceController is disposed');
    if (!this.#entries.has(documentId)) this.#entries.set(documentId, { revision: 0, tail: Promise.resolve() });
  }

  /** Answers the new revision, or nothing for a document that is closed. */
  markEdited(documentId: string): number | undefined {
    const entry = this.#entries.get(documentId);
    return entry && ++entry.revision;
  }

  getRevision(documentId: string): number | undefined {
    return this.#entries.get(documentId)?.revision;
  }

  /** Rejects with the failure of the write; later saves of the document run all the same. */
  save<Written>(documentId: string, operation: SaveOperation<Written>): Promise<SaveResult> {
    const entry = this.#entries.get(documentId);
    if (!entry) return Promise.resolve({ status: 'removed' });
    const savedRevision = entry.revision;
    const removed = (): boolean => this.#entries.get(documentId) !== entry;
    const run = async (): Promise<SaveResult> => {
      if (removed()) return { status: 'removed' };
      const written = await operation.write();
      if (removed()) return { status: 'removed' };
      await operation.onPersisted?.(written);
      if (removed()) return { status: 'removed' };
      const currentRevision = entry.revision;
      if (currentRevision !== savedRevision) return { status: 'stale', savedRevision, currentRevision };
      operation.onClean?.();
      return { status: 'saved', revision: savedRevision };
    };
    const save = entry.tail.then(run);
    entry.tail = save.catch(() => undefined);
    return save;
  }

  /** Waits for the saves that run or wait now, however they end. */
  settled(): Promise<unknown> {
    return Promise.all([...this.#entries.values()].map(({ tail }) => tail));
  }

  remove(documentId: string): void {
    this.#entries.delete(documentId);
  }

  dispose(): void {
    this.#disposed = true;
    this.#entries.clear();
  }
}
