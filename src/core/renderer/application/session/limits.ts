/**
 * The longest that a change waits for the session to be stored, however long the typing goes on. With the writing itself
 * a lost host costs less than a second of typing.
 */
export const SESSION_SAVE_DELAY_MS = 500;

/** What could not be stored is tried again after this time, also when nothing changes. */
export const SESSION_RETRY_DELAY_MS = 5_000;

/** A flush follows a person who still types this many times, and leaves the rest to the next save. */
export const FLUSH_ROUNDS = 3;

/** So many more times it follows one who types on in a document that closes with its project. */
export const LEAVING_ROUNDS = 20;

/** Only longer texts may be left alone for a while: for others it is the disk that is slow, not the text that is long. */
export const DRAFT_REST_LENGTH = 500_000;

/** A long text that takes long to store is stored less often, so that it does not keep the disk busy. */
export const DRAFT_REST_FACTOR = 10;

/** With the wait for the next save, two seconds. A busy machine makes copies slow, and must not make them rare as well. */
export const MAX_DRAFT_REST_MS = 2_000 - SESSION_SAVE_DELAY_MS;

/**
 * So many pieces of a text go to the host before an answer is waited for, since every answer queues behind the person's
 * keystrokes.
 */
export const DRAFT_PIECES_AT_ONCE = 16;
