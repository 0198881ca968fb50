export const PLUGIN_CONSENT_JOURNAL_FILENAME = 'plugin-consent.json';
export const PLUGIN_CONSENT_SCHEMA_VERSION = 1;

/** Some twenty thousand rows: every update of a plugin leaves the rows of its old bytes behind. */
export const MAX_JOURNAL_BYTES = 16 * 1024 * 1024;

/** All operations of several host services. */
export const MAX_SCOPE_MEMBERS = 256;

/** The longest wait that a timer can take. */
export const MAX_TIMER_MS = 2 ** 31 - 1;
