/** Longest time that a fold command spends on reading the rest of a text's grammar. */
export const PARSE_BUDGET_MS = 500;

/** No longer line is read for a region marker: a line of some megabytes would be read at every key typed in it. */
export const MARKER_LINE_UNITS = 1_000;
