const MIB = 1024 * 1024;

/** The largest message of a server or adapter. The symbols of a large project take a few tens of MiB. */
export const PROTOCOL_FRAME_BYTES = 64 * MIB;
/** A header has two short lines. What goes on for longer is something else that was printed. */
export const MAX_HEADER_BYTES = 8192;
/** Parsing this much takes less time than handing it to a thread and copying the result back. */
export const INLINE_DECODE_BYTES = 64 * 1024;

export const DECODER_SLOTS = 2;
/** The frames that the pool holds at one time, for all its consumers together. */
export const MAX_DECODER_JOBS = 8;
export const MAX_DECODER_ERROR_CHARS = 4096;
export const DECODER_RESOURCE_LIMITS = { maxOldGenerationSizeMb: 512, maxYoungGenerationSizeMb: 16, stackSizeMb: 4 };

/** A server answers nothing while it loads a large project. */
export const REQUEST_TIMEOUT_MS = 30_000;
/** Each polite step of ending a process. A closing window may wait for three of them. */
export const CLOSE_TIMEOUT_MS = 1000;
/** After a forced kill only the system is waited for, which is slow on a busy machine. */
export const CLOSE_LAST_WAIT_MS = 2000;
/** Several of the largest documents, with every character escaped. */
export const MAX_QUEUED_BYTES = 64 * MIB;

/** A server that logs without end must not fill the host's own output. */
export const MAX_LOG_CHARS = 8192;
export const MAX_LOGS_PER_PERIOD = 200;
export const LOG_PERIOD_MS = 10_000;
