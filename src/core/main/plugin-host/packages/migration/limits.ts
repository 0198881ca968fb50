/** A row for each of a hundred plugins in a hundred projects, and some pending settings. */
export const MAX_STATE_BYTES = 16 * 1024 * 1024;

/** Long enough to notice that a migration went wrong, and to fetch the old data by hand. */
export const PLUGIN_MIGRATION_ROLLBACK_WINDOW_MS = 7 * 24 * 60 * 60 * 1000;

/** While another instance changes packages, a migration asks this often for its turn. */
export const MIGRATION_TURN_RETRY_MS = 2000;

/** Lists of connections, written by hand. */
export const LEGACY_CREDENTIAL_CATALOG_LIMITS = Object.freeze({ bytes: 4 * 1024 * 1024, items: 10_000 });
