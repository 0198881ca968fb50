/** Of one task's transcript. It is rewritten whole when it is full, as one blob. */
export const SESSION_TRANSCRIPT_LIMITS = Object.freeze({
  bytes: 48 * 1024 * 1024,
  /** Every segment stands twice in the ledger, which each event writes whole. */
  segments: 32,
});

/** A full transcript makes room for some time at once: its oldest tool output goes until so much of it is left. */
export const KEPT_AFTER_EVICTION = 0.75;
