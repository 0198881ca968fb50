/*
 * Tells a window when the files of its open documents change or go. Documents in the same folder
 * share one system watch; an event there only plans a look at the file, and a change is told when
 * the state read then differs from the last one known. A folder that is missing or was replaced is
 * watched anew after a pause. Reading a state takes time in which a document may be dropped, so
 * its object is compared with the one in the map before anything is told.
 */
import { type FSWatcher, watch } from 'node:fs';
import { stat } from 'node:fs/promises';
import path from 'node:path';

import type { DocumentChange, WatchUnavailable } from '#contracts/shared/files/file-records.ts';

import { errorCode } from '../file-errors.ts';
import { identityNow, identityOf } from './folder-presence.ts';
import {
  DOCUMENT_ABSENCE_MS,
  DOCUMENT_OPENING_MS,
  DOCUMENT_SETTLE_MS,
  DOCUMENT_UNSEEN_MS,
  LOST_FOLDER_RETRY_MS,
  REREAD_BYTES_PER_MS,
} from './limits.ts';

export interface DocumentWatchPorts {
  readonly changed: (change: DocumentChange) => void;
  readonly unavailable: (failure: WatchUnavailable) => void;
}

interface WatchedDocument {
  /** As the window spells it. */
  readonly path: string;
  readonly canonical: string;
  /** Changes with every write to the file; null while there is none. */
  state: string | null;
  /**
   * The planned look at the file. While it is null, the next change starts `unseenSince` afresh.
   */
  check: NodeJS.Timeout | null;
  /** When the first change came that nobody looked at yet. */
  unseenSince: number;
  /** Until when no further change is told. */
  restsUntil: number;
}

interface WatchedFolder {
  /**
   * Null while the folder is lost or couldn't be watched.
   */
  watcher: FSWatcher | null;
  /** Of the folder that the watcher is in. */
  identity: string | null;
  retry: NodeJS.Timeout | null;
  readonly documents: Set<WatchedDocument>;
}

/** Follows the files of a window's open documents by watching the folders that hold them. */
export class DocumentWatch {
  readonly #ports: DocumentWatchPorts;
  readonly #documents = new Map<string, WatchedDocument>();
  /**
   * By canonical directory, while the documents are kept by the path that the window uses. An
   * entry lives as long as it has documents.
   */
  readonly #folders = new Map<string, WatchedFolder>();

  constructor(ports: DocumentWatchPorts) {
    this.#ports = ports;
  }

  /** Follows these documents, given with their canonical paths, and no others. */
  async follow(documents: ReadonlyMap<string, string>): Promise<void> {
    for (const document of this.#documents.values()) {
      // The same asked path may lead to another file now; such a document is left here and entered
      // anew below.
      if (documents.get(document.path) !== document.canonical) this.#leave(document);
    }
    const added = [...documents].filter(([asked]) => !this.#documents.has(asked));
    await Promise.all(added.map(([asked, canonical]) => this.#enter(asked, canonical)));
  }

  /**
   * Something changed at these paths, as the window spells them. Where a folder above a document is another one now, a
   * watch goes on in the old one and sees nothing more.
   */
  changedAround(paths: readonly string[]): void {
    const changed = new Set(paths);
    const below = [...this.#documents.values()].filter(({ path: asked }) => isBelowAny(asked, changed));
    for (const directory of new Set(below.map(({ canonical }) => path.dirname(canonical)))) {
      void this.#checkFolder(directory);
    }
  }

  dispose(): void {
    for (const document of this.#documents.values()) this.#leave(document);
  }

  async #enter(asked: string, canonical: string): Promise<void> {
    const document: WatchedDocument = {
      path: asked,
      canonical,
      state: null,
      check: null,
      unseenSince: 0,
      restsUntil: 0,
    };
    this.#documents.set(asked, document);
    const directory = path.dirname(canonical);
    const folder = this.#folders.get(directory) ?? emptyFolder();
    folder.documents.add(document);
    // The watch begins before the state is read. The other way round, a write between the two
    // would go unnoticed.
    if (!this.#folders.has(directory)) {
      this.#folders.set(directory, folder);
      this.#watchFolder(directory, folder);
    }
    const { state, changedAt } = await fileState(canonical);
    if (this.#documents.get(asked) !== document) return;
    document.state = state;
    // The window read the file a moment ago, perhaps before its last change.
    if (Date.now() - changedAt > DOCUMENT_OPENING_MS) return;
    // Equals no state that can be read, so the planned check tells of a change even if the file
    // stays as it is.
    document.state = 'unknown';
    this.#checkLater(document, DOCUMENT_SETTLE_MS);
  }

  #leave(document: WatchedDocument): void {
    this.#documents.delete(document.path);
    clearTimeout(document.check ?? undefined);
    const directory = path.dirname(document.canonical);
    const folder = this.#folders.get(directory);
    folder?.documents.delete(document);
    // Also returns when there is no such folder. Only the last document to leave closes the watch
    // and stops the retry.
    if (folder?.documents.size !== 0) return;
    this.#folders.delete(directory);
    folder.watcher?.close();
    clearTimeout(folder.retry ?? undefined);
  }

  async #checkFolder(directory: string): Promise<void> {
    const folder = this.#folders.get(directory);
    const present = await identityOf(directory);
    // A folder without a watcher is passed over, and the entry may have been dropped or made anew
    // during the wait.
    if (folder?.watcher && folder.identity !== present && this.#folders.get(directory) === folder) {
      this.#loseFolder(directory, folder);
    }
  }

  #watchFolder(directory: string, folder: WatchedFolder): void {
    // Read before the watch begins: if another folder takes the place in between, the identities
    // differ and `#checkFolder` notices. Read afterwards, they would agree while the watch is in
    // the old folder.
    folder.identity = identityNow(directory);
    try {
      const watcher = watch(directory, { persistent: false });
      folder.watcher = watcher;
      watcher.on('change', (_kind, filename) => this.#onFolderChange(directory, folder, filename?.toString() ?? null));
      watcher.on('error', () => this.#loseFolder(directory, folder));
    } catch (error) {
      if (errorCode(error) === 'ENOENT') {
        // Plans another attempt, which ends here again until the folder exists. Other failures are
        // reported and plan none.
        this.#loseFolder(directory, folder);
        return;
      }
      const isLimit = ['ENOSPC', 'EMFILE'].includes(errorCode(error) ?? '');
      this.#ports.unavailable({ path: directory, reason: isLimit ? 'too-many-documents' : 'unsupported' });
    }
  }

  #onFolderChange(directory: string, folder: WatchedFolder, name: string | null): void {
    for (const document of folder.documents) {
      // Without a name the system doesn't say which file it was, so each document of the folder is
      // checked.
      if (name === null || name === path.basename(document.canonical)) this.#checkLater(document, DOCUMENT_SETTLE_MS);
    }
    // So the system tells that the folder itself was moved or removed.
    if (name === path.basename(directory)) this.#loseFolder(directory, folder);
  }

  #loseFolder(directory: string, folder: WatchedFolder): void {
    folder.watcher?.close();
    folder.watcher = null;
    for (const document of folder.documents) this.#checkLater(document, DOCUMENT_SETTLE_MS);
    clearTimeout(folder.retry ?? undefined);
    folder.retry = setTimeout(() => {
      this.#watchFolder(directory, folder);
      // What happened between the loss and the new watch raised no event, so the files are looked
      // at once more.
      for (const document of folder.documents) this.#checkLater(document, DOCUMENT_SETTLE_MS);
    }, LOST_FOLDER_RETRY_MS).unref();
  }

  /**
   * Puts off the check with each new change, so that a burst of writes leads to one look. Once the
   * first unseen change is older than `DOCUMENT_UNSEEN_MS`, the planned check stays as it is and
   * gets its turn.
   */
  #checkLater(document: WatchedDocument, delayMs: number): void {
    const now = performance.now();
    if (document.check === null) document.unseenSince = now;
    // A log may be written without a pause.
    else if (now - document.unseenSince > DOCUMENT_UNSEEN_MS) return;
    clearTimeout(document.check ?? undefined);
    // With a delay of 100 ms and 400 ms of rest left, the check comes after 400 ms.
    const wait = Math.max(delayMs, document.restsUntil - now);
    document.check = setTimeout(() => void this.#check(document, delayMs), wait).unref();
  }

  async #check(document: WatchedDocument, waitedMs: number): Promise<void> {
    document.check = null;
    const { state, size } = await fileState(document.canonical);
    if (state === document.state || this.#documents.get(document.path) !== document) return;
    // A file may be gone for just a moment while it is being replaced. The first look that misses
    // it plans a second one after the longer wait, and only that one tells of a removal.
    if (state === null && waitedMs < DOCUMENT_ABSENCE_MS) {
      this.#checkLater(document, DOCUMENT_ABSENCE_MS);
      return;
    }
    document.state = state;
    // The bigger the file, the longer the rest: one of 500 times `REREAD_BYTES_PER_MS` bytes isn't
    // told again for 500 ms.
    document.restsUntil = performance.now() + size / REREAD_BYTES_PER_MS;
    this.#ports.changed({ path: document.path, kind: state === null ? 'removed' : 'changed' });
  }
}

function emptyFolder(): WatchedFolder {
  return { watcher: null, identity: null, retry: null, documents: new Set() };
}

/**
 * Climbs from the parent folder up to the root, whose parent is itself. `/a/b/c.txt` is below
 * `/a`, but not below `/a/b/c.txt`.
 */
function isBelowAny(file: string, folders: ReadonlySet<string>): boolean {
  let at = path.dirname(file);
  while (!folders.has(at)) {
    const above = path.dirname(at);
    if (above === at) return false;
    at = above;
  }
  return true;
}

interface FileState {
  /** Differs after every write; null where there is no file. */
  readonly state: string | null;
  readonly size: number;
  readonly changedAt: number;
}

async function fileState(file: string): Promise<FileState> {
  try {
    // `mtimeNs` exists only with `bigint`. With the inode in the state, a file replaced by another
    // of equal size and time still differs.
    const { ino, size, mtimeMs, mtimeNs } = await stat(file, { bigint: true });
    return { state: `${ino} ${size} ${mtimeNs}`, size: Number(size), changedAt: Number(mtimeMs) };
  } catch {
    return { state: null, size: 0, changedAt: 0 };
  }
}
