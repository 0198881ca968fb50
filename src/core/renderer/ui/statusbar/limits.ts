/** Errors that wait to be dismissed; more than these nobody reads one by one. */
export const MAX_PENDING_ERRORS = 20;
