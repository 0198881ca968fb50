/** A step mostly stops again within this time; the panel keeps the last stop meanwhile, and so does not flicker. */
export const STEP_HOLD_MS = 300;
/** Rows of one variable that are drawn before a person asks for more. */
export const VARIABLE_PAGE_ROWS = 200;
/** Variables that open again by themselves after a step, each at the cost of a request. */
export const MAX_REOPENED_VARIABLES = 50;
export const MEMORY_READ_BYTES = 256;
export const MEMORY_ROW_BYTES = 16;

export const MAX_CONSOLE_HISTORY = 100;
export const MAX_CONSOLE_COMPLETIONS = 50;
export const MAX_CONSOLE_VALUES = 200;
export const MAX_CONSOLE_DEPTH = 12;
/** This near its end, the console follows new lines. */
export const CONSOLE_FOLLOW_PX = 24;
/** The style sheet draws a line so high that is not wrapped. */
export const CONSOLE_LINE_PX = 20;
/** More than any screen shows. What comes before these in one paint is laid out only when somebody scrolls there. */
export const CONSOLE_DRAWN_LINES = 100;
