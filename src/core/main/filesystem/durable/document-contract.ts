import type { Authorize } from '../reads/read-control.ts';
import type { FileLeaseOptions } from './file-lease.ts';

/** How an owner's document is told apart, read and brought up to date. */
export interface DocumentSchema<Value> {
  /** The version this build writes and reads as current. */
  readonly version: number;
  /** The version a text was written in, or null. By default the `schemaVersion` member of the JSON document. */
  readonly storedVersion?: (text: string) => number | null;
  /** The owner's value of a text, or null to refuse it. Throwing refuses too. */
  readonly parse: (text: string) => Value | null;
  /** The current text of an older one, or null when it can't be brought up to date. */
  readonly upgrade?: (text: string, storedVersion: number) => string | null;
  /** Where the bytes of an older version are kept before an upgrade. */
  readonly rollbackPath?: (storedVersion: number) => string;
}

export interface VersionedDocumentOptions<Value> {
  readonly file: string;
  /** Ceiling in bytes for the stored file and for every text to publish. */
  readonly maxBytes: number;
  readonly schema: DocumentSchema<Value>;
  /** Permission bits of the published file; 0o600 for private documents. */
  readonly mode?: number;
  /** Mode of the rollback copies' directory when it must be made. */
  readonly directoryMode?: number;
  /** False when the document's directory must exist already. */
  readonly ensureDirectory?: boolean;
  /**
   * True when a publication may take a damaged document's place, whose bytes are then kept under another name. For
   * documents that nobody edits by hand.
   */
  readonly setsDamagedAside?: boolean;
  readonly authorize?: Authorize;
  readonly beforePublish?: () => void;
  /** Called with a read failure other than "there is no file"; throw to let it out, return to call it damaged. */
  readonly onReadError?: (error: unknown) => void;
  readonly lease?: FileLeaseOptions;
}

/** What is stored, as one read found it. */
export type DocumentSnapshot<Value> =
  | { readonly status: 'absent'; readonly text: null; readonly digest: null; readonly value: null }
  | { readonly status: 'current'; readonly text: string; readonly digest: string; readonly value: Value }
  | { readonly status: 'future'; readonly text: string; readonly digest: string; readonly value: null }
  | { readonly status: 'damaged'; readonly text: string | null; readonly digest: string | null; readonly value: null };

export type DocumentRefusalCode =
  | 'document_limit_exceeded'
  | 'document_future_schema'
  | 'document_unreadable'
  | 'document_concurrent_owner'
  | 'document_schema_invalid';

/** A refusal leaves the stored document untouched; `digest` is that of the stored document, if there is one. */
export type DocumentResult =
  | { readonly ok: true; readonly digest: string }
  | { readonly ok: false; readonly code: DocumentRefusalCode; readonly digest: string | null };
