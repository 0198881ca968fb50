/** A window redeems its token at once; more than these wait only when something is wrong. */
export const MAX_HOST_TERMINAL_LAUNCHES = 32;

/** Time for a busy window to load its terminal. */
export const HOST_TERMINAL_LAUNCH_TTL_MS = 60_000;
