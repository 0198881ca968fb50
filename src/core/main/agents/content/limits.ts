const MIB = 1024 * 1024;

/** All content that the host works on at once. The largest index takes six times its size. */
export const WORKING_BYTES = 512 * MIB;

/** Files are read, compared and copied in pieces of this size. */
export const STAGE_CHUNK_BYTES = 256 * 1024;

/** Work on so little takes less time than a thread's answer. */
export const SMALL_CONTENT_BYTES = 65_536;

/** Between two pauses, in which the host does other work. */
export const BYTES_BETWEEN_PAUSES = 524_288;
export const ENTRIES_BETWEEN_PAUSES = 256;

/** One job works on large content at a time. More than these behind it are refused. */
export const MAX_WAITING_JOBS = 7;

/** A stage whose row is still on its way to a ledger. Far longer than any ledger takes. */
export const AGENT_TASK_CONTENT_RECOVERY_GRACE_MS = 60 * 60 * 1000;

/** Several sessions may stage at once, and other instances too. */
export const CONTENT_LEASE_WAIT_MS = 30_000;

/** Reads wait so long for their turn on large content. */
export const CONTENT_READ_WAIT_MS = 30_000;
