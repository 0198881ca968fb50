export { TRANSFER_CHUNK_MAX_BYTES } from '#contracts/plugin-api/sidecars/transfer-protocol.ts';

/** Of a file that a download fills beside its destination. */
export const STAGING_MARK = '.vorn-transfer';

/** 128 open transfers with the longest paths that systems take. */
export const MAX_TRANSFER_JOURNAL_BYTES = 1024 * 1024;

/** Of one sidecar process, hidden in its answers. More can't be live at once; the oldest ones lead nowhere. */
export const MAX_TOLD_URLS = 256;

/** Jobs that the host holds, ended ones included until they are closed. */
export const MAX_JOBS_PER_PACKAGE = 16;
export const MAX_JOBS = 128;
/** Of a job that never starts, or that nobody closes after its end. */
export const JOB_LEASE_MS = 10 * 60_000;
export const LONG_POLL_MS = 10_000;

/** Declared transfers that run at once; more would only share the same disk and line. */
export const MAX_RUNNING_PER_PACKAGE = 4;
export const MAX_RUNNING = 8;

export const STATUS_INTERVAL_MS = 250;
/** Below the minute that a sidecar request may take at most. */
export const CONTROL_TIMEOUT_MS = 55_000;
/** For a sidecar to end a cancelled transfer and to clean up behind it. */
export const CANCEL_GRACE_MS = 15_000;
