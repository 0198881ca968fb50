/** Code points of a typed line that may become a session's title: no title is longer. */
export const MAX_INPUT_CHARS = 1024;

/** Characters of pasted text that the question before it shows. */
export const PASTE_PREVIEW_CHARS = 2000;

/** Matches that the search marks and counts; more would make every line of output slow while it is open. */
export const SEARCH_MATCHES = 1000;

/** Most shells have long shown a prompt by then. */
export const STARTUP_PATIENCE_MS = 5000;

/** Commands that wait for the window's history to load; one that never loads must not gather them for ever. */
export const MAX_QUEUED_COMMANDS = 5000;
