/** A longer text comes as a stream: one message of this size takes some milliseconds on either side. */
export const INLINE_READ_BYTES = 512 * 1024;

/** Pieces of one file on their way to a window, so that it has the next one when it took the last. */
export const FILE_PIECES_AHEAD = 2;

/** Streams of one window that are open at once; each keeps a file open. */
export const MAX_FILE_READS_PER_WINDOW = 32;

/** A window starts a stream as soon as it has the answer. */
export const FILE_READ_START_TIMEOUT_MS = 30_000;

/** A file that is written to all the time, such as a log, is read between two writes. */
export const READ_ATTEMPTS = 5;
export const READ_RETRY_MS = 20;
