const MIB = 1024 * 1024;

/** For targets without ceilings of their own: room for a server with its whole toolchain. */
export const DEFAULT_MAX_ENTRIES = 100_000;
export const DEFAULT_MAX_UNPACKED_BYTES = 1024 * MIB;
/** Each link is reviewed by a person, so there are few. */
export const MAX_OPTIONAL_SYMLINKS = 256;
export const MAX_OPTIONAL_SYMLINK_BYTES = 1024;
export const MAX_WORKER_ERROR_CHARS = 2048;
/** Only the list of entries lies on the worker's heap; their bytes don't. */
export const ARCHIVE_WORKER_HEAP_MIB = 512;

/** The longest silence of a server. A slow download that goes on is never cut off. */
export const DOWNLOAD_TIMEOUT_MS = 60_000;
export const MAX_REDIRECTS = 5;
/** A catalogue is parsed on the host's loop. */
export const MAX_CATALOG_BYTES = 4 * MIB;

export const LEASE_HEARTBEAT_MS = 2000;
/** Long enough for a busy machine, short enough for a person who restarts after a crash. */
export const LEASE_STALE_MS = 20_000;
export const LEASE_POLL_MS = 250;
/** Another instance may be fetching a large toolchain over a slow line. */
export const LEASE_WAIT_MS = 30 * 60_000;
/** Windows refuses a file for a moment while another process renames or scans it. */
export const LOCKED_READ_LIMIT_MS = 1000;
export const LOCKED_READ_PAUSE_MS = 10;
export const MAX_LEASE_OWNER_BYTES = 4096;
