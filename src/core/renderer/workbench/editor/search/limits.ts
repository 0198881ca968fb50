/** Matches that the panel counts. Beyond it a person needs a better query, not a number. */
export const MAX_MATCHES = 10_000;

/** Text searched between two looks at the clock: about a millisecond. */
export const SEARCH_STEP_UNITS = 65_536;

/** Counting waits until typing in the text pauses. */
export const RECOUNT_DELAY_MS = 150;
