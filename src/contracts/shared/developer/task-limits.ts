/**
 * Holds the relative paths of two task files, a version text, the upper bounds for what a task
 * catalogue may contain, and the pattern for input ids.
 */
export const TASKS_FILE_RELATIVE_PATH = '.vscode/tasks.json';
export const OWN_TASKS_FILE_RELATIVE_PATH = '.vorn/tasks.json';
export const TASKS_FILE_VERSION = '2.0.0';

// A catalogue goes to the window whole, and comes from a file that anybody may have written.
export const MAX_TASKS_FILE_BYTES = 512 * 1024;
export const MAX_TASKS_PER_FILE = 512;
export const MAX_TASK_LABEL_CHARS = 128;
export const MAX_TASK_COMMAND_CHARS = 8192;
export const MAX_TASK_DEPENDS_ON = 32;
export const MAX_TASK_ENV_KEYS = 128;
export const MAX_TASK_ENV_VALUE_CHARS = 8192;
export const MAX_TASK_INPUTS = 64;
export const MAX_TASK_INPUT_OPTIONS = 256;
export const MAX_TASK_INPUT_TEXT_CHARS = 2048;
export const MAX_TASK_WARNINGS = 32;
export const MAX_TASK_WARNING_FIELD_CHARS = 160;
export const MAX_PROBLEM_MATCHERS = 16;
export const MAX_PROBLEM_MATCHER_NAME_CHARS = 256;
export const MAX_PROBLEM_MATCHER_JSON_CHARS = 16_384;

/**
 * Anchored at both ends, so the whole id must fit: "my.input-1" passes, "my input" does not.
 */
export const TASK_INPUT_ID = /^[\w.-]{1,128}$/;
