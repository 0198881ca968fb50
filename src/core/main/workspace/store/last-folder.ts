/*
 * Keeps one folder path, or null, in `last.json` below a root directory, as a versioned JSON
 * document. Reads and writes each build a new document store for that file. A failed read gives
 * null, while a failed write is logged and thrown on. The value last written by this instance is
 * remembered, so that repeating it costs no write.
 */
import path from 'node:path';
import { jsonVersion } from '../../filesystem/durable/json-version.ts';
import { VersionedDocumentStore } from '../../filesystem/durable/versioned-document-store.ts';
import { MAX_META_BYTES } from './limits.ts';

interface LastFolderDocument {
  readonly version: 1;
  readonly folder: string | null;
}

function parse(text: string): LastFolderDocument | null {
  const value = JSON.parse(text) as Partial<LastFolderDocument> | null;
  if (value?.version !== 1 || (value.folder !== null && typeof value.folder !== 'string')) return null;
  return { version: 1, folder: value.folder };
}

/** Remembers the folder that was active last, for the next start. */
export class WorkspaceLastFolder {
  readonly #file: string;
  /**
   * Undefined until a write has succeeded, so that even a first null reaches the disk.
   */
  #lastWritten: string | null | undefined;

  constructor(root: string) {
    this.#file = path.join(root, 'last.json');
  }

  /** Null also when the pointer can't be read: a start must not fail over it. */
  readSync(): string | null {
    try {
      // An empty path counts as no folder, hence `||` and not `??`.
      return this.#document().read().value?.folder || null;
    } catch {
      return null;
    }
  }

  async write(folder: string | null, assertCurrent?: () => void): Promise<void> {
    // Comes before the shortcut below, so what it throws reaches the caller even when the folder
    // is unchanged.
    assertCurrent?.();
    if (folder === this.#lastWritten) return;
    try {
      const text = `${JSON.stringify({ version: 1, folder }, null, 2)}\n`;
      const result = await this.#document(assertCurrent).publish(text);
      if (!result.ok) throw new Error('workspace_last_folder_unreadable');
      // Set only after a successful publish: after a failure, the same folder is written again.
      this.#lastWritten = folder;
    } catch (error) {
      console.error('[workspace] failed to record the active workspace:', error);
      throw error;
    }
  }

  #document(beforePublish?: () => void): VersionedDocumentStore<LastFolderDocument> {
    return new VersionedDocumentStore({
      file: this.#file,
      maxBytes: MAX_META_BYTES,
      schema: { version: 1, storedVersion: jsonVersion, parse },
      setsDamagedAside: true,
      ...(beforePublish ? { beforePublish } : {}),
    });
  }
}
