const MIB = 1024 * 1024;

export const MAX_SEALED_INPUTS = 16;
/** UTF-16 units. */
export const MAX_TASK_ID_CHARS = 128;

/** What an agent prints is its report, not its work. */
export const MAX_OUTPUT_BYTES = 16 * MIB;

/** Ended attempts whose records are kept. */
export const RETAINED_ATTEMPTS = 100;

/** Another process only looks at an attempt for so long; one that works with it holds it for longer. */
export const ATTEMPT_HOLD_WAIT_MS = 2000;
