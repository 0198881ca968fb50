/** Until a provider that gave no answer, perhaps because it still starts, is asked again. */
export const AVAILABILITY_RETRY_MS = 5000;

/** Tasks of this window whose origin is known. The oldest are forgotten first. */
export const MAX_KNOWN_TASKS = 256;

/** A proof takes two runs of a test, and a benchmark fourteen of a program. */
export const VERIFICATION_WAIT_MS = 15 * 60_000;
