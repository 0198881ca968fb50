/** What git is given for a question about one file. Whoever asks looks at an editor. */
export const GIT_TIMEOUT_MS = 5000;
export const HISTORY_FILE_BYTES = 512 * 1024;
export const HISTORY_COMMITS = 20;
export const BLAMED_LINES = 256;
export const MAX_AUTHOR_CHARS = 256;
export const MAX_SUMMARY_CHARS = 2048;

/** Texts in one request to an embeddings service. Many take no more. */
export const EMBEDDING_BATCH = 64;
/** Of a symbol's source. Models read some hundred words and drop the rest. */
export const MAX_EMBEDDED_CHARS = 2000;
/** A local model on a slow machine needs many seconds for a batch. */
export const EMBEDDING_TIMEOUT_MS = 120_000;
/** A number takes some 20 characters, and the rest of an answer is small. */
export const EMBEDDING_BYTES_PER_NUMBER = 32;
export const EMBEDDING_OVERHEAD_BYTES = 1024 * 1024;

/** One listing serves a whole pass. */
export const LISTED_SYMBOLS = 20_000;
export const CONFIRMED_SYMBOLS = 200;
/** After so many failures in a row a language's files are left to the next pass: its server is not there. */
export const LANGUAGE_FAILURES = 3;
/** Files between two messages about the progress. */
export const FILES_PER_NEWS = 20;
/** Rows between two pauses of a search, some tenths of a millisecond each. */
export const ROWS_PER_STEP = 256;

export const MAX_MANIFESTS = 64;
export const MAX_MANIFEST_BYTES = 256 * 1024;
export const MAX_RUN_ENTRIES = 128;
