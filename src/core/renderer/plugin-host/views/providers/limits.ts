/** A branch may have to be listed by a program or a server. */
export const TREE_FETCH_TIMEOUT_MS = 15_000;

export const NOTEBOOK_CONVERT_TIMEOUT_MS = 15_000;

/** Later than this the person has typed on. */
export const COMPLETION_TIMEOUT_MS = 3000;

/** In UTF-16 units. A notebook travels in one message; a longer one opens as text. */
export const PLUGIN_NOTEBOOK_SOURCE_LIMIT = 4 * 1024 * 1024;
