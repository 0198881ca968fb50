export const AGENT_ADMISSION_LIMITS = Object.freeze({
  /** Open at once. */
  perConsumer: 32,
  /** From the decision for an action to its attempt. */
  ttlMs: 60_000,
  /** Spent admissions that a repeated request is still recognised by. */
  consumedPerConsumer: 256,
});

/** Rows of the provider chooser. */
export const AGENT_CHOOSER_PAGE_SIZE = 100;
export const MAX_PAGE_TURNS = 1000;

/** Above this many rows the chooser has a filter. */
export const FILTERED_PROVIDERS = 8;
