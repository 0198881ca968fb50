/** A tree is not windowed: with more rows than this it tells assistive technology to hold back. */
export const TREE_DRAWING_BUDGET_ROWS = 5000;

/** A plugin that has not confirmed a moved separator by then loses the move. */
export const SPLIT_PANE_CONFIRM_TIMEOUT_MS = 5000;

/** Characters of one parsing step of a log line. */
export const SLICE_CHARS = 8192;

/** Rows of one slice of a log's rebuild or search. One full page of a stream has about as many. */
export const SLICE_ROWS = 4096;

/** A log so near its end counts as being at it. */
export const FOLLOW_SLACK_PX = 40;

/** Below the host's ceiling for one wait, and long enough for a quiet log to cost nothing. */
export const LOG_WAIT_MS = 25_000;

/** An element ends at about three times this on a dense screen. A longer text scrolls in proportion. */
export const MAX_SCROLL_HEIGHT_PX = 10_000_000;

/** Drawn beyond each edge of a resource text, so that slow scrolling shows no gap. */
export const RESOURCE_TEXT_OVERSCAN_ROWS = 100;

/** Markdown is drawn whole, so a resource may hold as much as an operation may. */
export const MAX_RESOURCE_MARKDOWN_BYTES = 1024 * 1024;
