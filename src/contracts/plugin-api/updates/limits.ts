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

/** What one run of a package's `migrate` may ask of the host. Each call is served within one turn. */
export const PLUGIN_MIGRATION_LIMITS = Object.freeze({
  maxPathLength: 1024,
  maxSecretKeyLength: 200,
  maxSettingsKeys: 1024,
  maxSettingsBytes: 256 * 1024,
  maxFileBytes: 16 * 1024 * 1024,
  /** Longer texts go in several calls, since a long message would hold the host. */
  pieceCharacters: 512 * 1024,
  /** On their way to the host at once, with as many characters between them. The others wait beside the package. */
  maxCallsInFlight: 8,
  maxCharactersInFlight: 2 * 1024 * 1024,
  maxListEntries: 10_000,
  maxStageFiles: 20_000,
  maxStageBytes: 1024 * 1024 * 1024,
  maxSecretOps: 1024,
  /** From the start of its container; well within the time that an update has. */
  timeLimitMs: 2 * MINUTE_MS,
});
