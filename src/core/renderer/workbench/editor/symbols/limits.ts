/** Of one Markdown document. */
export const MAX_HEADINGS = 5000;
export const MAX_HEADING_LABEL = 200;
/** A heading's line may be as long as the document: it is scanned in pieces of this many characters. */
export const CHUNK = 4096;

/** More would hide the text that they are about. */
export const MAX_STICKY_LINES = 5;
/** Of the line that names a scope without a symbol. */
export const MAX_PATH_TEXT = 80;
/** More than the widest editor shows of a line. */
export const MAX_PINNED_TEXT = 500;

export const MAX_OUTLINE_ROWS = 10_000;
/** A burst of typing or a held arrow key becomes one drawing of the outline. */
export const RENDER_DELAY_MS = 50;
/** The outline selects the cursor's symbol once the cursor has rested for so long. */
export const FOLLOW_DELAY_MS = 150;
/** The filter and two rows. */
export const MIN_OUTLINE_PX = 80;
/** What the outline leaves to the files above it, with both headers. */
export const MIN_TREE_PX = 160;

/** The picker's width with its distance from the window's edge. */
export const PICKER_ROOM_PX = 320;
/** The characters that a search compares in one step. */
export const SEARCH_STEP_COMPARISONS = 1024;
