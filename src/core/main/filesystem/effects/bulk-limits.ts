/** Entries of one recursive listing. */
export const MAX_LISTED_FILES = 200_000;

/** Extensions by which a listing is filtered; more are ignored. */
export const MAX_EXTENSION_FILTERS = 100;

/** Files of one batch read; more are ignored. */
export const MAX_BATCH_PATHS = 5000;

/** What one batch read keeps in memory at most. */
export const MAX_BATCH_BYTES = 128 * 1024 * 1024;
export const MAX_BATCH_FILE_BYTES = 4 * 1024 * 1024;

/** Base64 is turned into bytes, and back, in pieces of this many bytes; it must be a multiple of three. */
export const BASE64_PIECE_BYTES = 96 * 1024;
