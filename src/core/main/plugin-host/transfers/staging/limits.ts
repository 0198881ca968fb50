export const MAX_STAGING_JOURNAL_BYTES = 1024 * 1024;
export const MAX_STAGING_ROWS = 128;
export const MAX_STAGING_ROWS_PER_INSTALLATION = 16;
/** Stages that a person has left, as a trace for support. */
export const MAX_STAGING_AUDIT_ROWS = 64;
/** Together with the audit they stay within the journal. */
export const MAX_STAGING_ROW_BYTES = 768 * 1024;
export const MAX_STAGING_ROW_BYTES_PER_INSTALLATION = 256 * 1024;
export const MAX_SEALED_RECEIPT_BYTES = 32 * 1024;
export const MAX_CONNECTION_BYTES = 8 * 1024;
export const MAX_DISPLAY_TARGET_BYTES = 512;
export const MAX_RECOVERY_ATTEMPTS = 3;
/** Each is a program of up to some megabytes. */
export const MAX_RETAINED_ARTIFACTS = 8;
export const MAX_PIN_BYTES = 256 * 1024;
export const MAX_OPEN_BODY_BYTES = 1024 * 1024;
export const RECOVERY_CALL_TIMEOUT_MS = 10_000;
