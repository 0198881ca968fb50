/** Patterns in one "files.exclude" or "search.exclude" map: each is tried on every listed path. */
export const MAX_EXCLUDE_PATTERNS = 256;

/** Patterns tried on a path in one step: more than most projects list, and together done in a fraction of a millisecond. */
export const PATTERNS_PER_STEP = 16;

/** Characters of one exclusion pattern, far above what a person writes. */
export const MAX_EXCLUDE_PATTERN_LENGTH = 512;

/**
 * Wildcard runs that a backtracking expression may hold. Its worst time grows with the path's
 * length to the power of this number, so a project's own settings could otherwise stop a window.
 */
export const MAX_BACKTRACKING_RUNS = 2;

/** Combinations of brace alternatives that a backtracking expression may hold, for that reason. */
export const MAX_BACKTRACKING_CHOICES = 64;

/** Characters of one ignore rule: the longest path of the common systems. */
export const MAX_IGNORE_RULE_LENGTH = 4096;

/** Bytes of a file that a replacement may write: text of that size is generated, not written by a person. */
export const MAX_SEARCH_REPLACED_FILE_BYTES = 8 * 1024 * 1024;

/** Characters of a hit's line that travel to the window and fit its widest row. */
export const MAX_HIT_LINE_LENGTH = 1000;
