import type { LongText } from '../channels/long-text.ts';
import type { FileEncoding } from './encodings.ts';

export type FileEol = 'lf' | 'crlf';

export interface FileReadOptions {
  /** Decodes with this encoding in place of the one found. */
  readonly encoding?: FileEncoding;
}

/** How a file's text was found on disk; a save sends encoding, line ending and revision back. */
export interface FileTextForm {
  readonly encoding: FileEncoding;
  readonly eol: FileEol;
  /** The SHA-256 of the file's bytes. */
  readonly revision: string;
  /**
   * The text can't be written back as it was: some bytes have no meaning in the encoding. Show it read-only until the
   * person picks another one.
   */
  readonly lossy: boolean;
}

/** A small file's text at once, or the id of a stream that waits for `fileReadStart`. */
export type FileRead = FileTextForm & {
  /** The file's size in bytes. */
  readonly size: number;
  /** The file lies outside the window's workspace folders; a person allowed it. */
  readonly external: boolean;
} & ({ readonly streamed: false; readonly content: string } | { readonly streamed: true; readonly requestId: string });

/** The next piece of a streamed read, its end, or its failure. */
export interface FileChunk {
  readonly requestId: string;
  /** Consecutive pieces of the text. Take them one by one: joined they are copied. */
  readonly data?: readonly string[];
  readonly done?: boolean;
  readonly error?: string;
}

/** A whole file as it stands on disk. */
export type FileSnapshot = FileTextForm & { readonly content: LongText };

export interface FileWriteOptions {
  /** The revision that the file must still have; without it whatever is there is replaced. */
  readonly expectedRevision?: string;
  readonly encoding?: FileEncoding;
  readonly eol?: FileEol;
  /** The time after which the file must not change any more. */
  readonly publishBefore?: number;
  /** The person agreed that characters which the encoding lacks become "?". Otherwise such a save fails with "EILSEQ". */
  readonly allowLossyEncoding?: boolean;
  /** Only its owner may read the file. */
  readonly secret?: boolean;
}

export interface WrittenFile {
  /** The revision of the bytes just written. */
  readonly contentRevision: string;
  readonly size: number;
}

export interface FileStatus {
  readonly mtime: number;
  readonly size: number;
  readonly directory: boolean;
  /** Equal for two paths of one file; null where the system can't tell. */
  readonly identity: string | null;
}

export interface DirectoryEntry {
  readonly name: string;
  readonly path: string;
  readonly type: 'directory' | 'file';
  /** In bytes; 0 for a directory. */
  readonly size: number;
}

/** What happened below a watched folder since the last batch. */
export interface FolderChanges {
  /** The watched folder. */
  readonly path: string;
  /** What changed, without saying how: look again. Empty when `bulk` is true. */
  readonly paths: readonly string[];
  /** Too much changed to list it. */
  readonly bulk: boolean;
}

export interface DocumentChange {
  readonly path: string;
  readonly kind: 'changed' | 'removed';
}

export type WatchUnavailableReason = 'too-many-roots' | 'too-many-documents' | 'unsupported';

/** A folder whose changes can't be followed, so that the window must look by itself. */
export interface WatchUnavailable {
  readonly path: string;
  readonly reason: WatchUnavailableReason;
}
