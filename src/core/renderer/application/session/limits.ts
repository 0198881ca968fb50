/**
 * The longest that a change waits for the session to be stored, however long the typing goes on. With the writing itself
 * a lost host costs less than a second of typing.
 */
export const SESSION_SAVE_DELAY_MS = 500;

/** What could not be stored is tried again after this time, also when nothing changes. */
export const SESSION_RETRY_DELAY_MS = 5_000;

/** A flush follows a person who still types this many times, and leaves the rest to the next save. */
export const FLUSH_ROUNDS = 3;

/** Only longer texts may be left alone for a while: for others it is the disk that is slow, not the text that is long. */
export const DRAFT_REST_LENGTH = 500_000;

/** A long text that takes long to store is stored less often, so that it does not keep the disk busy. */
export const DRAFT_REST_FACTOR = 10;
