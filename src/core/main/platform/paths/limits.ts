/** Roots asked about within one turn are few; past this the memo stops learning. */
export const MAX_RESOLVED_PER_TURN = 4096;

/** Declared paths of a large set of plugins; past this the memo starts afresh. */
export const MAX_OBSERVED_RESOLUTIONS = 4096;

/** Linux gives a user 8192 watches by default, and other programs want theirs. */
export const MAX_WATCHED_DIRECTORIES = 1024;
