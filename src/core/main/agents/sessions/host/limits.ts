/** Of a permission request's arguments, as they are looked through for what is sensitive. */
export const MAX_TEXT = 128 * 1024;
export const MAX_STRINGS = 512;
export const MAX_DEPTH = 16;

/** Events of one session that wait to be stored before its tool has to wait with more. */
export const MAX_EVENT_BACKLOG = 64;

/** After so long, the last record of a session that could not be stored is tried again. */
export const FINAL_RECORD_RETRY_MS = 1_000;
