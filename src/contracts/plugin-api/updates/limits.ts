const MINUTE_MS = 60_000;

export const PLUGIN_UPDATE_LIMITS = Object.freeze({
  /** Migrations are never chained, so a package lists one for each older version that it still takes over. */
  declarations: 96,
  /** An update that has not been committed by then is rolled back. */
  forwardDeadlineMs: 10 * MINUTE_MS,
  /** Generations of a package that are kept beside the running one. */
  previousGenerations: 1,
  packageUndoWindowMs: 24 * 60 * MINUTE_MS,
});
