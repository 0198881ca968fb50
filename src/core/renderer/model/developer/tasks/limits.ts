// Every matcher reads every line of a task's output, on the window's own thread.
export const MAX_PROBLEM_MATCHERS_PER_TASK = 8;
export const MAX_PATTERNS_PER_MATCHER = 8;
export const MAX_MATCHER_REGEXP_CHARS = 1024;

// A task may print anything, for as long as it likes.
export const MAX_MATCHER_NAME_CHARS = 128;
export const MAX_FILE_PREFIX_CHARS = 4096;
export const MAX_PROBLEM_CODE_CHARS = 256;
export const MAX_PROBLEM_MESSAGE_CHARS = 2048;
export const MAX_PROBLEMS_PER_RUN = 5000;
/** Of its end, where a failure is explained. */
export const MAX_TASK_OUTPUT_CHARS = 32_768;
export const TASK_OUTPUT_PIECE_CHARS = 4096;
export const MAX_ENDED_TASK_RUNS = 64;

/** Problems that come in a flood are shown a few times a second. */
export const PROBLEMS_PUBLISH_DELAY_MS = 250;
/** The end of a range that covers its line, however long that is. */
export const WHOLE_LINE = 2 ** 31 - 1;
