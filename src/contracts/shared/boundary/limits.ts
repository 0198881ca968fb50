/** A scrubbed text; longer ones are cut. Holds any sensible error text, keeps a report small. */
export const MAX_STRING_LENGTH = 8192;
/** Looked at beyond the cut, so that a secret which the cut would halve is still recognised whole. */
export const SCRUB_MARGIN = 1024;
/** Nesting of scrubbed values. */
export const MAX_DEPTH = 8;
/** Items kept of a scrubbed list. */
export const MAX_ARRAY_ITEMS = 100;

/** Details explain a failure in a few facts; they are no place for data. */
export const MAX_DETAIL_STRING = 1024;
export const MAX_DETAIL_DEPTH = 4;
export const MAX_DETAIL_ARRAY = 32;
export const MAX_DETAIL_KEYS = 32;
export const DETAIL_KEY_PATTERN = /^[A-Za-z][A-Za-z0-9_.-]{0,63}$/;

export const MAX_CODE_LENGTH = 128;
/** Codes are snake_case words; codes of the operating system such as "ENOENT" pass as well. */
export const CODE_PATTERN = /^[A-Za-z][A-Za-z0-9_.-]*$/;
export const MAX_MESSAGE_LENGTH = 4096;
export const MAX_OPERATION_LENGTH = 200;
/** Dotted names, some made of channel names with their hyphens. */
export const OPERATION_PATTERN = /^[A-Za-z][A-Za-z0-9_-]*(\.[A-Za-z0-9][A-Za-z0-9_-]*)*$/;
export const MAX_CORRELATION_LENGTH = 128;
export const CORRELATION_PATTERN = /^[A-Za-z0-9][A-Za-z0-9_-]*$/;

/** Causes go to diagnostics only, where a whole stack helps. */
export const MAX_CAUSE_NAME = 128;
export const MAX_CAUSE_MESSAGE = 4096;
export const MAX_CAUSE_STACK = 8192;
export const MAX_CAUSE_DEPTH = 6;
export const MAX_AGGREGATE_CAUSES = 16;
