import { request } from './channel.ts';
import { flag, having, list, oneOf, optional, record, text, wholeNumber } from './checks.ts';
import { filePath } from './file-arguments.ts';
import { utf8Length } from '../json/utf8.ts';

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

export interface ReplaceOptions extends SearchOptions {
  /** The files that may be rewritten; all of them when it is missing or empty. */
  readonly onlyPaths?: string[];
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

export interface ReplaceAnswer {
  readonly changedFiles: number;
  readonly replacements: number;
  readonly failures: readonly { readonly path: string; readonly error: string }[];
  /** Files that were left out for their size and may hold matches. */
  readonly skippedLargeFiles?: number;
  /** There may be matches in further files, which were not looked at. */
  readonly truncated?: boolean;
}

/** A query is a line or a paragraph, not a file. */
const MAX_QUERY_LENGTH = 16 * 1024;

/** It is written once for every match, so that a large one would multiply. */
export const MAX_SEARCH_REPLACEMENT_BYTES = 16 * 1024;

/** Every pattern is tried on every file. */
const MAX_PATTERNS = 256;
const MAX_PATTERN_LENGTH = 1024;

/** As many as one search can list. */
const MAX_REPLACED_PATHS = 20_000;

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

const replacement = having(
  text({ max: MAX_SEARCH_REPLACEMENT_BYTES }),
  (value) => utf8Length(value) <= MAX_SEARCH_REPLACEMENT_BYTES,
  `must hold at most ${MAX_SEARCH_REPLACEMENT_BYTES} bytes`,
);

/** Finding and replacing text in the files of one workspace folder. */
export const searchChannels = {
  /** Ends the window's running search of the same folder, which then answers "cancelled". */
  searchText: request<(root: string, query: string, options?: SearchOptions) => SearchAnswer>('search:text', [
    filePath,
    query,
    optional(record(searchFields)),
  ]),
  cancelSearchText: request<(root: string) => void>('search:cancel', [filePath]),
  /** Rewrites the files at once, for callers without a person who could look: the window has its edits reviewed. */
  replaceText: request<(root: string, query: string, replacement: string, options?: ReplaceOptions) => ReplaceAnswer>(
    'search:replace',
    [
      filePath,
      query,
      replacement,
      optional(record({ ...searchFields, onlyPaths: optional(list(filePath, MAX_REPLACED_PATHS)) })),
    ],
  ),
  /** The paths of a folder's files, the last changed first. */
  listWorkspaceFiles: request<(root: string) => string[]>('search:files', [filePath]),
};
