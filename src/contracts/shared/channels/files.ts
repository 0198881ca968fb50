import { FILE_ENCODINGS } from '../files/encodings.ts';
import type {
  DocumentChange,
  FileChunk,
  FileRead,
  FileReadOptions,
  FileSnapshot,
  FileStatus,
  FileWriteOptions,
  FolderChanges,
  WatchUnavailable,
  WrittenFile,
} from '../files/file-records.ts';
import {
  MAX_BINARY_FILE_BYTES,
  MAX_TEXT_FILE_BYTES,
  MAX_WATCHED_DOCUMENTS,
  MAX_WATCHED_FOLDERS,
} from '../files/limits.ts';
import { bulkRequest, event, oneWay, request } from './channel.ts';
import { type Proved, flag, list, longText, oneOf, optional, record, text, wholeNumber } from './checks.ts';
import { contentRevision, filePath, fileResourceMutation, lineEnding, publishBefore } from './file-arguments.ts';
import type { LongText } from './long-text.ts';
import { type PluginPrincipal, pluginPrincipal } from './principal.ts';

const fileEncoding = oneOf(...FILE_ENCODINGS);
/** Names the plugin in whose name the window asks. */
const principal = optional(pluginPrincipal);
const requestId = text({ min: 1, max: 64 });
/**
 * A file in another encoding can take a third of its text's UTF-8 bytes. Whether a text fits its file is found by the
 * write, which tells the person.
 */
const MAX_SAVED_TEXT_BYTES = 4 * MAX_TEXT_FILE_BYTES;
const resourceMutation = fileResourceMutation(fileEncoding, MAX_TEXT_FILE_BYTES);

/** Files and folders. Every path is checked against what the window, or the plugin it names, may reach. */
export const fileChannels = {
  readFile: request<(path: string, options?: FileReadOptions, principal?: PluginPrincipal) => FileRead>('file:read', [
    filePath,
    optional(record({ encoding: optional(fileEncoding) })),
    principal,
  ]),
  /** Lets the pieces of a streamed read come. Subscribe to `onFileChunk` before. */
  fileReadStart: request<(requestId: string) => void>('file:read-start', [requestId]),
  /** Call it for every piece taken: only a few come ahead. */
  fileReadReceived: oneWay<(requestId: string) => void>('file:read-received', [requestId]),
  fileReadCancel: oneWay<(requestId: string) => void>('file:read-cancel', [requestId]),
  onFileChunk: event<FileChunk>('file:chunk'),

  /**
   * Fails with code "ESTALE" when the file isn't the expected one any more, "ETIMEDOUT" past the deadline, "EFBIG" over
   * the size limit, and "EILSEQ" when the encoding lacks some characters.
   */
  writeFile: bulkRequest<
    (path: string, text: LongText, options?: FileWriteOptions, principal?: PluginPrincipal) => WrittenFile
  >('file:write', [
    filePath,
    longText(MAX_SAVED_TEXT_BYTES),
    optional(
      record({
        expectedRevision: optional(contentRevision),
        encoding: optional(fileEncoding),
        eol: optional(lineEnding),
        publishBefore: optional(publishBefore),
        allowLossyEncoding: optional(flag),
        secret: optional(flag),
      }),
    ),
    principal,
  ]),
  /** Fails as this plugin's write of the file would, and writes nothing. */
  assertFileWritable: request<(path: string, principal: PluginPrincipal) => void>('file:assert-writable', [
    filePath,
    pluginPrincipal,
  ]),
  /** A whole file with its revision, or null where there is none. */
  readFileSnapshot: bulkRequest<(path: string) => FileSnapshot | null>('file:snapshot', [filePath]),
  /** A whole file as it is. Fails with code "EFBIG" over `MAX_BINARY_FILE_BYTES`. */
  readFileBytes: bulkRequest<(path: string) => Uint8Array>('file:read-bytes', [filePath]),
  /** Replaces a whole file by the bytes of a base64 text. */
  writeBinary: bulkRequest<(path: string, base64: LongText, principal?: PluginPrincipal) => void>('fs:write-binary', [
    filePath,
    longText(Math.ceil(MAX_BINARY_FILE_BYTES / 3) * 4),
    principal,
  ]),
  mutateFileResource: bulkRequest<(mutation: Proved<typeof resourceMutation>) => void>('file:mutate-resource', [
    resourceMutation,
  ]),

  /** For what a document embeds. Null unless it is a file of at most that size that really lies in a workspace folder. */
  readWorkspaceBytes: bulkRequest<(path: string, maxBytes: number) => Uint8Array | null>('file:read-workspace-bytes', [
    filePath,
    wholeNumber({ min: 0, max: MAX_BINARY_FILE_BYTES }),
  ]),

  /** Null where there is nothing. */
  statFile: request<(path: string) => FileStatus | null>('fs:stat', [filePath]),
  /** For `readDirectoryListing`, in no order. Fails where the folder can't be read. */
  readDir: bulkRequest<(directory: string) => LongText>('fs:read-dir', [filePath]),
  /** Fails where something exists. */
  createFile: request<(path: string) => void>('fs:create-file', [filePath]),
  createDir: request<(path: string) => void>('fs:create-dir', [filePath]),
  /** Never replaces anything at the new path. */
  rename: request<(from: string, to: string) => void>('fs:rename', [filePath, filePath]),
  /** Copies a file, or a folder with everything in it, to a path where nothing exists. */
  copyPath: request<(from: string, to: string) => void>('fs:copy', [filePath, filePath]),
  trash: request<(path: string) => void>('fs:trash', [filePath]),
  /**
   * Moves a file or folder to the trash. The answer is an id for `restoreEntry`, which holds as long as the page. A folder
   * that is not empty takes `recursive`.
   */
  removeEntry: request<(path: string, recursive: boolean) => string>('fs:remove-entry', [filePath, flag]),
  /** Puts what was removed back to its path, where nothing may stand. */
  restoreEntry: request<(id: string) => void>('fs:restore-entry', [text({ min: 1, max: 64 })]),
  /** Shows a path in the system's file manager. */
  openPath: request<(path: string) => void>('fs:open-path', [filePath]),

  /** Follows these folders with everything below them, and no others. */
  watchFolders: request<(folders: string[]) => void>('fs:watch-folders', [list(filePath, MAX_WATCHED_FOLDERS)]),
  onFoldersChanged: event<FolderChanges>('fs:changed'),
  /** Follows the files of these open documents, and no others. */
  watchDocuments: request<(paths: string[]) => void>('documents:watch', [list(filePath, MAX_WATCHED_DOCUMENTS)]),
  onDocumentsChanged: event<DocumentChange>('documents:changed'),
  onWatchUnavailable: event<WatchUnavailable>('fs:watch-unavailable'),
};
