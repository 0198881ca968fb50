import { MAX_TEXT_FILE_BYTES } from '#contracts/shared/files/limits.ts';

/** A code unit takes two bytes. */
export const MAX_API_SOURCE_UNITS = MAX_TEXT_FILE_BYTES / 2;
export const MAX_API_FILE_NAME_UNITS = 4096;
export const MAX_API_ERROR_UNITS = 4096;

export const API_PARSE_JOBS = 8;
export const API_PARSE_TIMEOUT_MS = 20_000;

/** Searched for the version when a file opens: generators that sort keys put it behind all components. */
export const API_SNIFF_UNITS = 8 * 1024 * 1024;
/** Searched after each edit, for a description that is being begun. */
export const API_SNIFF_TYPING_UNITS = 2048;

/** Rows made between two looks at the clock. */
export const API_STEPS_PER_SLICE = 100;
/** Collapsed blocks that are laid out, or skipped, together. */
export const API_BLOCKS_PER_RUN = 50;
