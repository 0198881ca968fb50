export const PLUGIN_SCHEDULE_LIMITS = Object.freeze({
  /** At one occurrence a minute, 19 years. Only a clock that is far wrong gets past it. */
  maxOrdinal: 10_000_000,
  /** So many failures in a row pause a schedule until a person looks. */
  failureStreakPause: 5,
  /** So often a run is tried whose plugin does not start. */
  startTries: 5,
  /** Schedules of every state, of all plugins. With the most operations that a task may name, they fit the journal. */
  maxRecordsPerApplication: 1024,
  /** Automations and wake-ups share one installation. */
  maxRecordsPerInstallation: 640,
  maxOperations: 64,
  /** What a plugin sees of one of its tasks. */
  maxProjectionRecords: 32,
  /** Each may start a plugin's worker. */
  maxConcurrentRuns: 8,
});

export const PLUGIN_SCHEDULE_SCHEMA_VERSION = 1;
export const PLUGIN_SCHEDULE_JOURNAL_FILENAME = 'plugin-schedules.json';
export const MAX_SCHEDULE_JOURNAL_BYTES = 8 * 1024 * 1024;

/** How late an occurrence may start and still count as on time. */
export const PLUGIN_SCHEDULE_DISPATCH_GRACE_MS = 2 * 60_000;

/** A window announces itself every 30 s; one that missed two is gone. */
export const PLUGIN_SCHEDULE_LEASE_MS = 90_000;
/** The clock may be set meanwhile, and the machine may have slept. */
export const PLUGIN_SCHEDULE_MAX_SLEEP_MS = 5 * 60_000;
/** Something is due, and nobody can take it. */
export const PLUGIN_SCHEDULE_BLOCKED_RETRY_MS = 30_000;

export const PLUGIN_RUN_HISTORY_LIMITS = Object.freeze({ perPlugin: 64 });

export const PLUGIN_SCHEDULE_CODES = Object.freeze({
  notEnabled: 'schedule_not_enabled',
  gestureRequired: 'schedule_gesture_required',
  unavailable: 'schedule_unavailable',
  operationUndeclared: 'schedule_operation_undeclared',
  capacity: 'schedule_capacity',
  /** Too many runs failed in a row. */
  paused: 'schedule_paused',
  /** Nobody knows how the last run ended. */
  deadline: 'schedule_deadline',
  /** What a run was started under has changed. */
  fenced: 'schedule_fenced',
  revisionExhausted: 'schedule_revision_exhausted',
  runInFlight: 'schedule_run_in_flight',
  noWindow: 'schedule_no_window',
});
