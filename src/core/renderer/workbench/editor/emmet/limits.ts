/** Characters of the cursor's line, before and behind it, in which an abbreviation is looked for. */
export const EXTRACT_WINDOW_BEFORE = 500;
export const EXTRACT_WINDOW_AFTER = 50;

/** White space that may lie between the end of one declaration and an abbreviation for the next. */
export const DECLARATION_LOOKBEHIND = 500;

/** An abbreviation is expanded with every key: "li*100000" would hold the page for minutes. */
export const MAX_REPEATS = 1_000;

/** Words of one filler text, and of all in one abbreviation, for the same reason. */
export const MAX_LOREM_WORDS = 9_999;
export const MAX_TOTAL_LOREM_WORDS = 50_000;
