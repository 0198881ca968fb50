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
/** Of the database's failures: those of a file that is damaged, was replaced or can't be read. A new one may be sound. */
export const DAMAGE_CODES: ReadonlySet<number> = new Set([8, 10, 11, 14, 26]);
/** An index that is made anew while it is searched is filled and searched again. */
export const SEARCH_TRIES = 3;
/** Of the messages of one turn, which are kept in memory until they can be searched: in UTF-16 units. */
export const MAX_TURN_TEXT = 4 * 1024 * 1024;
