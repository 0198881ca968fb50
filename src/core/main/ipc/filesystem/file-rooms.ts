import type { EventChannel } from '#contracts/shared/channels/channel.ts';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { fileChannels } from '#contracts/shared/channels/files.ts';
import type { WatchUnavailable } from '#contracts/shared/files/file-records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { type DefaultResourceScope, createResourceScope } from '#core/shared/lifecycle/resource-scope.ts';

import type { ExternalFileAccess } from '../../filesystem/access/external-file.ts';
import { RemovedEntries } from '../../filesystem/effects/removed-entries.ts';
import { FileStream, type PreparedRead, type SentChunk } from '../../filesystem/streams/file-stream.ts';
import { MAX_FILE_READS_PER_WINDOW } from '../../filesystem/streams/limits.ts';
import { DocumentWatch } from '../../filesystem/watch/document-watch.ts';
import { FolderWatch } from '../../filesystem/watch/folder-watch.ts';
import type { FileEvent } from '../../filesystem/watch/known-tree.ts';

/**
 * Ties an open file to the plugin's permission for it: taking that away calls `close`. Answers how to let go, and
 * throws "plugin_file_permission_revoked" when the plugin has none.
 */
export type RetainFilePermission = (page: Page, pluginId: string, target: string, close: () => void) => () => void;

export interface FileRoomPorts {
  /** The canonical path of a folder that a window may read in its present project; throws for any other. */
  readonly authorizeFolder: (page: Page, folder: string) => string;
  /** The questions about files outside the project, which the signal dismisses. */
  readonly externalFiles: (signal: AbortSignal) => ExternalFileAccess;
  readonly retainFilePermission?: RetainFilePermission | undefined;
  /** Told of every change in the folders that a window follows. */
  readonly filesChanged?: ((page: Page, events: readonly FileEvent[]) => void) | undefined;
}

/** The page gets a long text as strings. */
const sentChunks = fileChannels.onFileChunk as EventChannel<unknown> as EventChannel<SentChunk>;

/** What the host keeps of files for one life of a window's page. All of it ends with the scope. */
export class FileRoom {
  readonly scope: DefaultResourceScope;
  readonly folders: FolderWatch;
  readonly documents: DocumentWatch;
  readonly external: ExternalFileAccess;
  readonly removed: RemovedEntries;
  readonly #page: Page;
  readonly #retainFilePermission: RetainFilePermission | undefined;
  readonly #streams = new Map<string, FileStream>();

  constructor(page: Page, { authorizeFolder, externalFiles, retainFilePermission, filesChanged }: FileRoomPorts) {
    this.#page = page;
    this.#retainFilePermission = retainFilePermission;
    this.scope = createResourceScope(`main:files:${page.id}`);
    this.external = externalFiles(this.scope.signal);
    const unavailable = (failure: WatchUnavailable): void => sendEvent(page, fileChannels.onWatchUnavailable, failure);
    this.folders = this.scope.own(
      new FolderWatch({
        authorize: (folder) => authorizeFolder(page, folder),
        changed: (changes) => {
          sendEvent(page, fileChannels.onFoldersChanged, changes);
          this.documents.changedAround(changes.bulk ? [changes.path] : changes.paths);
        },
        unavailable,
        happened: filesChanged && ((events) => filesChanged(page, events)),
      }),
    );
    this.documents = this.scope.own(
      new DocumentWatch({
        changed: (change) => sendEvent(page, fileChannels.onDocumentsChanged, change),
        unavailable,
      }),
    );
    this.removed = this.scope.own(new RemovedEntries());
    this.scope.own(() => this.#cancelStreams());
  }

  /** Keeps an opened file until the window lets its pieces come; for the window's own reads too. */
  ownPluginFileStream(requestId: string, read: PreparedRead): void {
    if (this.#streams.size >= MAX_FILE_READS_PER_WINDOW) throw new Error('Too many file reads are open');
    const send = (chunk: SentChunk): void => sendEvent(this.#page, sentChunks, chunk);
    let release: (() => void) | undefined;
    const stream = new FileStream(requestId, read, send, () => {
      this.#streams.delete(requestId);
      release?.();
    });
    this.#streams.set(requestId, stream);
    if (read.pluginId === undefined) return;
    try {
      const close = (): void => stream.cancel(t('ipcErrors.pluginPrincipalDenied'));
      release = this.#retainFilePermission?.(this.#page, read.pluginId, read.path, close);
    } catch (error) {
      stream.cancel();
      throw error;
    }
    if (!this.#streams.has(requestId)) release?.();
  }

  /** Begins a stream and leaves it running. Unknown ids do nothing: their stream has ended. */
  startStream(requestId: string): void {
    const stream = this.#streams.get(requestId);
    if (stream !== undefined) void this.scope.run(() => stream.start());
  }

  receivedPiece(requestId: string): void {
    this.#streams.get(requestId)?.received();
  }

  cancelStream(requestId: string): void {
    this.#streams.get(requestId)?.cancel();
  }

  /** Ends the streams that a plugin may no longer read. */
  revokePlugin(pluginId: string): void {
    for (const stream of this.#streams.values()) {
      if (stream.pluginId === pluginId) stream.cancel(t('ipcErrors.pluginPrincipalDenied'));
    }
  }

  #cancelStreams(): void {
    for (const stream of this.#streams.values()) stream.cancel();
  }
}

/** The file rooms of all windows, made at their first use. */
export class FileRooms {
  readonly #rooms = new Map<Page, FileRoom>();
  readonly #ports: FileRoomPorts;

  constructor(ports: FileRoomPorts) {
    this.#ports = ports;
  }

  of(page: Page): FileRoom {
    const known = this.#rooms.get(page);
    if (known !== undefined) return known;
    const room = new FileRoom(page, this.#ports);
    this.#rooms.set(page, room);
    return room;
  }

  revokePlugin(page: Page, pluginId: string): void {
    this.#rooms.get(page)?.revokePlugin(pluginId);
  }

  /** Ends everything that one life of a page started, and waits for it. */
  async release(page: Page): Promise<void> {
    const room = this.#rooms.get(page);
    this.#rooms.delete(page);
    await room?.scope.dispose(new Error('The window is gone'));
  }
}
