const SECOND_MS = 1000;
const MINUTE_MS = 60 * SECOND_MS;

export const PLUGIN_UPDATE_SCHEMA_VERSION = 1;
export const PLUGIN_UPDATE_HANDOVER_SCHEMA_VERSION = 1;
export const PLUGIN_UPDATE_HEALTH_SCHEMA_VERSION = 1;

export const PLUGIN_UPDATE_JOURNAL_FILENAME = 'plugin-update-journal.json';
export const PLUGIN_UPDATE_JOURNAL_MAX_BYTES = 8 * 1024 * 1024;

/** Above what a valid manifest can declare, and what a profile can hold. */
export const PLUGIN_UPDATE_SET_LIMITS = Object.freeze({ offers: 1024, needs: 4096, candidates: 64, consumers: 2048 });

export const PLUGIN_UPDATE_HEALTH_LIMITS = Object.freeze({
  members: 64,
  /** Long enough for a person to come to use the plugin. */
  observationMs: 24 * 60 * MINUTE_MS,
  /** Three ticks: a longer silence is a machine that slept. */
  activeGapMs: 90 * SECOND_MS,
  healthyActiveMs: 5 * MINUTE_MS,
  /** A rollback waits for its turn, copies the packages and drains every window. */
  rollbackGraceMs: 2 * MINUTE_MS,
});
export const PLUGIN_UPDATE_HEALTH_TICK_MS = 30 * SECOND_MS;
export const MAX_CANDIDATE_DECISIONS = 512;

/** What an update takes away can change while a person reads it; after so many questions it is given up. */
export const MAX_DISCLOSURE_ROUNDS = 3;

/** A full journal of choices with a few providers each. */
export const MAX_SELECTION_JOURNAL_BYTES = 16 * 1024 * 1024;

/** One catalogue of the product's services at its largest. */
export const MAX_CATALOGUE_HISTORY_BYTES = 4 * 1024 * 1024;
