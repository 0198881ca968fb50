/** Calls whose late answer is still recognised: those that the host gave up, and those that ran out of time. */
export const MAX_ABANDONED_TOKENS = 128;
export const MAX_STRUCK_TOKENS = 64;
/** Request ids that can't buy a second effect. */
export const MAX_SPENT_TOKENS = 1024;

/** What one session's broker admits within a minute. */
export const PLUGIN_BROKER_ADMISSION_LIMITS = Object.freeze({ callsPerMinute: 2000, backgroundCallsPerMinute: 1000 });
