/** Largest height or width of a scrolled element. Browsers lose precision far beyond it, and stop near 33 million. */
export const MAX_SCROLL_PIXELS = 8_000_000;

/** Steps of grouping or painting between two looks at the clock. */
export const STEPS_PER_SLICE = 128;

/** A search starts when typing pauses. */
export const SEARCH_DELAY_MS = 250;

/** Results follow the files on disk after this time, and take at most this small a part of the time. */
export const RENEWAL_DELAY_MS = 1000;
export const RENEWAL_FACTOR = 10;

/** Lines up to which a preview is numbered. */
export const NUMBERED_PREVIEW_LINES = 6_000;

/** Columns of a long line that a preview draws at once: wider than any screen. */
export const MAX_PREVIEW_COLUMNS = 1_000;

/** Lines that a preview draws above and below its view. */
export const PREVIEW_OVERSCAN_ROWS = 8;

/** Text that one worker searches for replacements at once. */
export const REPLACEMENT_BATCH_UNITS = 4_194_304;

/** Past this an expression is too expensive, and its worker is ended. */
export const EXPRESSION_TIMEOUT_MS = 20_000;

/** Enough reads at once to hide the way to the disk, few enough to leave the host to others. */
export const READS_AT_ONCE = 16;

/** The popup can't be made smaller than its controls and a few rows need. */
export const POPUP_MIN_SIZE = { width: 420, height: 260 } as const;

/** What stays free of the window, each way, around the largest popup. */
export const POPUP_WINDOW_MARGIN = 24;

/** Text before a match that leaves the match in view in the smallest popup. */
export const POPUP_LEADING_UNITS = 32;
