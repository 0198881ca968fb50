export const PLUGIN_INSTALL_JOURNAL_FILENAME = 'plugin-install-journal.json';
export const PLUGIN_INSTALL_SCHEMA_VERSION = 1;
/** An uninstall lists every secret and every kept text of its plugin. */
export const MAX_JOURNAL_BYTES = 8 * 1024 * 1024;
export const MAX_SET_MEMBERS = 64;

/** Long enough for another instance's switch or recovery. One that waits for a person is not waited for. */
export const INSTALL_TURN_WAIT_MS = 5000;

export const PLUGIN_APP_RELEASE_FILENAME = 'plugin-app-release.json';
export const PLUGIN_APP_RELEASE_SCHEMA_VERSION = 1;
/** Of a release's record, and of its descriptor. */
export const MAX_APP_RELEASE_BYTES = 256 * 1024;
