/** A minified file grows several times when it is laid out. */
export const PRETTIER_MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
/** Enough for the largest document with plugins on a busy machine. */
export const PRETTIER_FORMAT_TIMEOUT_MS = 30_000;
/** Manifests are written by hand. */
export const PRETTIER_PACKAGE_JSON_LIMIT = 256 * 1024;
export const PACKAGE_JSON_LIMIT = 1024 * 1024;
/** Deeper than any source tree. */
export const MAX_CONFIG_WALK_DEPTH = 64;
/** Begins the refusal of a module that a formatter may not load. */
export const PROJECT_CODE_REFUSED = 'VORN_PROJECT_CODE';
/** What went wrong stands first. */
export const MAX_CLASSIFIED_CHARS = 4096;
