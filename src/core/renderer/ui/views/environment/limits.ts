/** More than these nobody reads; the oldest go first. */
export const DEFAULT_LIMIT = 200;
