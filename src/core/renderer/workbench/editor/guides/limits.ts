/** The open brackets are remembered at every so many lines; a key reads no more than these again. */
export const CHECKPOINT_LINES = 64;

/** Characters on each side of the cursor in which its pair of brackets is looked for. */
export const PAIR_SCAN_LIMIT = 10_000;

/** More text than this since the last checkpoint is packed code: reading it with every key would hold the typing. */
export const MAX_BRACKET_SCAN_UNITS = 100_000;

/** With as many in sight on one line none is coloured there: each is an element, and every key has the line laid out anew. */
export const MAX_COLOURS_IN_LINE = 1_000;

/** Longest reading towards a far place in one go; the rest follows when the page has time. */
export const BRACKET_SLICE_MS = 4;

/** On a machine that is never idle, the reading goes on after this time all the same. */
export const BRACKET_IDLE_TIMEOUT_MS = 100;

/** While a word is typed, its brackets are read again only after such a pause. */
export const BRACKET_PAUSE_MS = 150;

/** Lines in each direction to which the cursor's block is followed: more than any screen shows. */
export const MAX_BLOCK_LINES = 300;

/** Blank lines that are passed in search of one with text. */
export const MAX_BLANK_LINES = 200;

/** Deeper guides lie outside any screen. */
export const MAX_GUIDE_LEVELS = 100;
