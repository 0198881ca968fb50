/** What the host answers about the snapshots, streams and files that a plugin holds by ref. None of it names a path. */
import type { FileEncoding } from '../../shared/files/encodings.ts';
import type { PluginRef } from '../contracts/refs.ts';

/** One piece of a generated resource: it is written and hashed within one turn of the host. */
export const GENERATED_RESOURCE_CHUNK_BYTES = 1024 * 1024;

/** A save holds its bytes in the host's memory. */
export const MAX_PLUGIN_TARGET_WRITE_BYTES = 128 * 1024 * 1024;

export const PLUGIN_RESOURCE_TEXT_LIMITS = Object.freeze({
  scanChunkBytes: 256 * 1024,
  /** Without its newline. */
  maxLineBytes: 1024 * 1024,
  /** The table of their starts takes 16 MiB. */
  maxLines: 4 * 1024 * 1024,
  windowLines: 1000,
  /** Unless a single row is longer. */
  windowBytes: 256 * 1024,
});

/** What must be at a destination before: nothing, something, or either. */
export const PLUGIN_RESOURCE_WRITE_POLICIES = Object.freeze(['create', 'replace', 'upsert'] as const);
export type PluginResourceWritePolicy = (typeof PLUGIN_RESOURCE_WRITE_POLICIES)[number];

export interface PluginResourceStat {
  readonly kind: 'file-snapshot' | 'package-asset' | 'generated' | 'task-content';
  readonly bytes: number;
  readonly digest: string;
  readonly displayName: string;
  /** Known only of what the host generated. */
  readonly mediaType: string | null;
}

export interface PluginResourceWritten {
  readonly bytes: number;
  readonly digest: string;
  readonly created: boolean;
}

export interface PluginResourceTextOpened {
  readonly stream: PluginRef;
  readonly lines: number;
  readonly bytes: number;
}

export type PluginTextStreamState = 'open' | 'ended' | 'failed' | 'closed';

export interface PluginTextStreamStatus {
  readonly state: PluginTextStreamState;
  readonly failure: string | null;
  readonly totalBytes: number;
}

export interface PluginTextStreamPage extends Omit<PluginTextStreamStatus, 'totalBytes'> {
  readonly text: string;
  /** Where the next read starts; the one that was asked when there is nothing new. */
  readonly cursor: number;
  /** The bytes that this reader missed, because a "log" had dropped them. */
  readonly dropped: number;
  /** All that the "log" has dropped so far. */
  readonly droppedBytes: number;
}

export interface PluginRootLocation {
  readonly root: PluginRef;
  /** Empty for the root itself. */
  readonly relativePath: string;
}

export interface PluginRootTextWriteOptions {
  readonly encoding?: FileEncoding;
  readonly eol?: 'lf' | 'crlf';
  readonly publishBefore?: number;
  /** Only this user may read the file. */
  readonly secret?: boolean;
  /** The roots whose paths take the place of the text's fact tokens, by the tokens' names. */
  readonly facts?: Readonly<Record<string, PluginRef>>;
}

/** The codes of the file system by which a plugin may learn why a file call failed. */
export const PLUGIN_FILE_FAILURES: ReadonlySet<string> = new Set([
  ...'EACCES EBUSY EDQUOT EEXIST EFBIG EILSEQ EISDIR ELOOP EMFILE ENAMETOOLONG'.split(' '),
  ...'ENOENT ENOSPC ENOTDIR ENOTEMPTY EPERM EROFS ESTALE ETIMEDOUT'.split(' '),
  'root_fact_unknown',
]);
