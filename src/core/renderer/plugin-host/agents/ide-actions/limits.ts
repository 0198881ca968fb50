/** Tasks of this window whose origin is known. The oldest are forgotten first. */
export const MAX_KNOWN_TASKS = 256;

/** A proof takes two runs of a test, and a benchmark fourteen of a program. */
export const VERIFICATION_WAIT_MS = 15 * 60_000;
