/** After the pause in which an edit reaches the servers, so that no request has to carry the text. */
export const DECORATION_REFRESH_DELAY_MS = 300;
/** Colours, links and folds follow the text by themselves meanwhile. */
export const PRESENTATION_REFRESH_DELAY_MS = 500;

/** Hints are asked for a few screens of lines only. */
export const MAX_INLAY_HINTS = 2000;
/** A longer type pushes the code out of view. */
export const MAX_INLAY_HINT_LABEL_CHARS = 80;
/** Some 25,000 lines of dense code; the grammar colours the rest. */
export const MAX_SEMANTIC_TOKENS = 200_000;
export const TOKEN_SLICE_STEPS = 128;

/** Of the lines in view. */
export const MAX_COMMENT_LINKS = 200;
/** Each of these costs a look at the disk. */
export const MAX_RELATIVE_COMMENT_LINKS = 20;
/** A longer line was made by a program. */
export const MAX_COMMENT_SCAN_LINE_CHARS = 10_000;
export const COMMENT_SCAN_DELAY_MS = 250;

/** What is linked are names. */
export const MAX_LINKED_TEXT_CHARS = 256;
/** Linked ranges follow what is typed in them by themselves. */
export const LINKED_RANGES_DELAY_MS = 100;
/** Over before a quick person types at the place: no server finds the names linked any more once one has changed. */
export const LINKED_RANGES_MOVE_DELAY_MS = 20;
