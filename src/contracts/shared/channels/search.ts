import { request } from './channel.ts';
import { flag, list, oneOf, optional, record, text, wholeNumber } from './checks.ts';
import { filePath } from './file-arguments.ts';

export interface SearchOptions {
  /** "fullText" finds files that hold every word of the query; anything else finds the query itself. */
  readonly mode?: 'literal' | 'fullText';
  readonly caseSensitive?: boolean;
  /** These two are for the literal mode only. */
  readonly wholeWord?: boolean;
  readonly regex?: boolean;
  /** Globs that a file's path must match, and must not match. */
  readonly include?: string[];
  readonly exclude?: string[];
  readonly maxHits?: number;
}

/** Lines and columns count from 0, columns and lengths in UTF-16 units. */
export interface SearchHit {
  readonly path: string;
  readonly line: number;
  readonly column: number;
  readonly matchLength: number;
  /** The beginning of the line. */
  readonly text: string;
}

export interface SearchAnswer {
  readonly hits: readonly SearchHit[];
  readonly scannedFiles: number;
  /** There may be more hits than these. */
  readonly truncated: boolean;
  readonly skippedLargeFiles?: number;
  readonly errorCode?: 'invalid_pattern' | 'cancelled' | 'timed_out' | 'failed';
  readonly error?: string;
}

/** A query is a line or a paragraph, not a file. */
const MAX_QUERY_LENGTH = 16 * 1024;

/** Every pattern is tried on every file. */
const MAX_PATTERNS = 256;
const MAX_PATTERN_LENGTH = 1024;

const query = text({ max: MAX_QUERY_LENGTH });
const patterns = list(text({ max: MAX_PATTERN_LENGTH }), MAX_PATTERNS);
const searchFields = {
  mode: optional(oneOf('literal', 'fullText')),
  caseSensitive: optional(flag),
  wholeWord: optional(flag),
  regex: optional(flag),
  include: optional(patterns),
  exclude: optional(patterns),
  maxHits: optional(wholeNumber()),
};

/** Finding text in the files of one workspace folder. */
export const searchChannels = {
  /** Ends the window's running search of the same folder, which then answers "cancelled". */
  searchText: request<(root: string, query: string, options?: SearchOptions) => SearchAnswer>('search:text', [
    filePath,
    query,
    optional(record(searchFields)),
  ]),
  cancelSearchText: request<(root: string) => void>('search:cancel', [filePath]),
  /** The paths of a folder's files, the last changed first. */
  listWorkspaceFiles: request<(root: string) => string[]>('search:files', [filePath]),
};
