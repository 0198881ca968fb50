/** As in the style sheet. */
export const TESTING_ROW_HEIGHT = 28;
/** Rows beyond each edge of the tree, so that a turn of the wheel shows no gap. */
export const OVERSCAN = 8;
/** Stands in for the height of a tree that has no layout yet. */
export const UNMEASURED_ROWS = 16;
export const FOOTER_FAILURES = 5;
/** Each question reads a package's files. */
export const MAX_COVERAGE_REQUESTS = 2;
/** The results panel draws so many rows, and as many failures beyond them, before it offers more. */
export const RESULT_ROWS_STEP = 300;
