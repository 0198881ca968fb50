/** Matches that the panel counts. Beyond it a person needs a better query, not a number. */
export const MAX_MATCHES = 10_000;

/** Text searched between two looks at the clock: about a millisecond. */
export const SEARCH_STEP_UNITS = 65_536;

/** A pattern that takes longer in the whole text is not looked for in the window. */
export const MAX_PATTERN_MS = 1_000;

/** When a trial of a pattern is ended, with the start of its worker. */
export const PATTERN_TRIAL_MS = 5_000;

/** Counting waits until typing in the text pauses. */
export const RECOUNT_DELAY_MS = 150;

/** Lines above and below a match show what it is part of. */
export const MATCH_MARGIN_PX = 100;
