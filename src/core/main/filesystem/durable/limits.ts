/** A write of a living process that takes longer than this has hung: its temporary may go. */
export const STALE_TEMPORARY_MS = 24 * 60 * 60 * 1000;

/**
 * A process id says nothing about a writer on another machine or in another container, so a temporary whose owner
 * seems gone must also have rested this long.
 */
export const ORPHANED_TEMPORARY_MS = 2 * 60 * 1000;

/** What Linux itself follows before it reports a loop. */
export const MAX_SYMLINK_DEPTH = 40;

/** Scanners and indexers on Windows hold a fresh file for some hundred milliseconds. */
export const WINDOWS_RENAME_RETRIES = 10;

/** The synchronous write holds the whole host while it waits. */
export const WINDOWS_RENAME_RETRIES_SYNC = 5;
export const MAX_SYNC_RENAME_WAIT_MS = 250;

/** Read, write and execute for owner, group and others; set-id bits must not pass to new content. */
export const PERMISSION_BITS = 0o777;

/** Directories made for files that only their owner may read. */
export const PRIVATE_DIRECTORY_MODE = 0o700;

/** One write hands the system about this much, however small the pieces are. */
export const WRITE_BATCH_BYTES = 512 * 1024;

/** Work under a lease reads and writes one small document; past this its holder hangs. */
export const LEASE_WAIT_MS = 10_000;

/** The synchronous hold stops the host's loop while it waits. */
export const LEASE_WAIT_SYNC_MS = 500;

/** The pause between two tries for a lease doubles from the first to the second value. */
export const LEASE_RETRY_MIN_MS = 2;
export const LEASE_RETRY_MAX_MS = 32;

/** Far longer than any process needs between making a lease file and locking it. */
export const UNUSED_LEASE_MS = 60_000;

/** Dropping a file of this size takes the system about a millisecond. */
export const LARGE_FILE_BYTES = 8 * 1024 * 1024;
