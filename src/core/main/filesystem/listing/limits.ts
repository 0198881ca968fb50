/** One page of a listing for a plugin: enough for any project folder, small enough for one message. */
export const DIRECTORY_PAGE_MAX_ENTRIES = 1000;
export const DIRECTORY_PAGE_MAX_BYTES = 256 * 1024;

/** The thread pool has four threads; a few more requests keep them busy. */
export const DIRECTORY_STAT_CONCURRENCY = 16;

/** What an entry takes in a page beside its name. */
export const ENTRY_OVERHEAD_BYTES = 96;

export const LISTING_STEPS_PER_SLICE = 256;

/** Entries that the disk is asked for at once: enough to keep it busy, few enough to take over in a millisecond. */
export const DIRECTORY_READ_ENTRIES = 1024;

/** One piece of a folder's listing on its way to a window. */
export const LISTING_PIECE_UNITS = 32_768;
