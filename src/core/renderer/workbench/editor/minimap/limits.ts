/** Width of the strip. */
export const WIDTH_PX = 64;

/** Height of a line's row while the whole text fits. */
export const LINE_HEIGHT_PX = 3;

/** Columns that the strip's width stands for: a usual line. */
export const MAX_LINE_CHARS = 100;

/** The box of the visible part can still be seen in the longest text. */
export const MIN_VIEWPORT_PX = 8;
/** While somebody types within a line, the bars are drawn at most this often. */
export const TYPING_REDRAW_MS = 500;
