/** For an application consumer that asks which plugins would serve it. */
export const APPLICATION_PLANNING_MS = 30_000;

/** Cancelled calls whose late answers may still hold something. */
export const MAX_LATE_ANSWERS = 1024;

/** A tunnel that nobody starts within a call is not started after it. */
export const MAX_TUNNEL_TICKETS = 64;
