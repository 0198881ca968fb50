/** Five short members. */
export const PACKAGE_INVENTORY_SIGNATURE_MAX_BYTES = 4096;

export const MAX_PUBLIC_KEY_LENGTH = 2048;

/** One at a time, so that the first proof's verification serves all that wait. */
export const INVENTORY_PROOF_SLOTS = 1;

/** Rows that a walk takes before it lets the event loop run. */
export const ROWS_PER_STEP = 128;

export const INVENTORY_WORKER_LIMITS = Object.freeze({
  maxOldGenerationSizeMb: 128,
  maxYoungGenerationSizeMb: 16,
  stackSizeMb: 4,
});

/** A thread must start, and a busy machine can take seconds over that. */
export const INVENTORY_PROOF_MS = 30_000;
