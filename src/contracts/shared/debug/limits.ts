/** Ids of sessions, tasks and operations, and revisions. */
export const MAX_DEBUG_ID_CHARS = 256;
export const MAX_DEBUG_PATH_CHARS = 4096;

/** The files whose breakpoints outlive a window. */
export const MAX_PERSISTED_BREAKPOINT_FILES = 1000;
/** What a window keeps of one file, and what an adapter gets with every overlay: far more than a person sets. */
export const MAX_PERSISTED_BREAKPOINTS_PER_FILE = 500;
/** What one message may name of a file. */
export const MAX_REQUESTED_BREAKPOINTS = 10_000;
/** A condition, a hit condition or a log message: one line of code. */
export const MAX_BREAKPOINT_TEXT_CHARS = 2048;

/** A pasted function still fits. */
export const MAX_DEBUG_EVALUATE_EXPRESSION_CHARS = 16_384;
/** The longest text in an adapter's answer. The source of a module of the runtime must fit. */
export const MAX_DEBUG_EVALUATE_RESULT_CHARS = 262_144;
/** The longest list in a feature's answer, and among an adapter's capabilities. */
export const MAX_DEBUG_FEATURE_ITEMS = 2000;
export const MAX_DEBUG_FEATURE_RESULT_BYTES = 2 * 1024 * 1024;

/** What a window's console keeps of a session's output. More would only stand before the next news. */
export const MAX_DEBUG_CONSOLE_CHARS = 1024 * 1024;

/** The JSON text of a launch configuration, and of a feature request's arguments. */
export const MAX_DEBUG_ARGUMENT_CHARS = 1024 * 1024;

/** `bytes` bounds the JSON texts of the steps together, and a recording's directory on disk. */
export const DEBUG_RECORDING_LIMITS = { steps: 2000, bytes: 64 * 1024 * 1024 } as const;
/** What one recorded step keeps: enough to read, and little enough for all steps to travel in one answer. */
export const RECORDED_STEP_LIMITS = { frames: 16, variables: 64, nameChars: 256, valueChars: 256 } as const;
