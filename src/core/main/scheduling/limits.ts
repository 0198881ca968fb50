export const PLUGIN_SCHEDULE_LIMITS = Object.freeze({
  /** At one occurrence a minute, 19 years. Only a clock that is far wrong gets past it. */
  maxOrdinal: 10_000_000,
  /** So many failures in a row pause a schedule until a person looks. */
  failureStreakPause: 5,
});

/** How late an occurrence may start and still count as on time. */
export const PLUGIN_SCHEDULE_DISPATCH_GRACE_MS = 2 * 60_000;

export const PLUGIN_SCHEDULE_CODES = Object.freeze({
  /** Too many runs failed in a row. */
  paused: 'schedule_paused',
  /** Nobody knows how the last run ended. */
  deadline: 'schedule_deadline',
});
