/** In UTF-16 units. */
export const MAX_QUERY_LENGTH = 1024;
export const MAX_HITS = 100;
export const SNIPPET_LENGTH = 256;
/** Of the snippet, before the first word that was looked for. */
export const SNIPPET_LEAD = 64;
/** Of one project. A message that finds no room is counted as one that can't be found. */
export const MAX_INDEXED_MESSAGES = 500_000;
/** Other instances write too. */
export const BUSY_TIMEOUT_MS = 2_000;
