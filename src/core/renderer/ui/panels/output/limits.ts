/** The style sheet draws every line so high: positions are computed, never measured. */
export const LINE_HEIGHT_PX = 18;
/** Lines kept in the page above and below those in sight. */
export const OVERSCAN_LINES = 20;
/** Nearer to the end the view follows new lines. */
export const FOLLOW_DISTANCE_PX = 24;
/** Longer lines go on in the next one: the page draws a line as a whole. */
export const MAX_LINE_CHARACTERS = 4000;
/** Dropped lines are forgotten by whole blocks of so many. */
export const LINES_PER_BLOCK = 4096;
