/** Errors that wait to be dismissed; more than these nobody reads one by one. */
export const MAX_PENDING_ERRORS = 20;

/** How many times as long as other notices an error stays. */
export const READING_TIMES = 4;
