/** Time for one search or replacement; a pattern that needs longer will hardly ever end. */
export const SEARCH_DEADLINE_MS = 60_000;

/** Files above it are logs, dumps and bundles, and are told to the person as skipped. */
export const MAX_FILE_BYTES = 10 * 1024 * 1024;

/** Beginning of a file in which a NUL marks it as binary. */
export const BINARY_PROBE_BYTES = 8192;

/** Hits of a search that asks for no other number. */
export const DEFAULT_MAX_HITS = 500;

/** Bytes of an ignore file that are read; its rules are tried on every entry below it. */
export const MAX_ROOT_IGNORE_BYTES = 1024 * 1024;

/** Files that one walk takes in: several times the largest repositories. */
export const MAX_WALKED_FILES = 2_000_000;

/** Files of one scan: enough to outweigh a message between threads, few enough to end early. */
export const FILES_PER_BATCH = 128;

/** Batches that the search thread scans itself: starting more threads takes as long as these. */
export const BATCHES_BEFORE_THREADS = 4;

/** Threads of one search, where the machine has more than that: with one it takes five times as long. */
export const MAX_SCAN_THREADS = 7;

/** Batches handed to each scan thread ahead, so that it never waits for the next one. */
export const BATCHES_AHEAD = 3;

/** Files in one list of a workspace. */
export const MAX_LISTED_FILES = 20_000;

/** Time that a stopped replacement gets to finish the file it is writing. */
export const LAST_WRITE_MS = 10_000;

/** Time that a stopped thread gets to notice it; one that needs more is held by a pattern. */
export const STOP_MS = 200;

/** Search threads kept ready, and for how long: a person who searches searches again. */
export const MAX_IDLE_THREADS = 2;
export const IDLE_THREAD_MS = 60_000;
