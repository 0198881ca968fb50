/** Projects whose agents can reach the gateway without their tokens being made anew. */
export const AGENT_GATEWAY_MAX_PROJECT_SETS = 64;

/** The native profile whose listener a package gives its gateway, where nobody names another. */
export const MACHINE_GATEWAY_PROFILE_ID = 'service.start.machine-gateway';

/** A child that was killed is gone at once; a busy machine may say so late. */
export const STOP_CONFIRM_MS = 5000;

export const READY_POLL_MS = 100;
export const PORT_PROBE_MS = 750;
export const RECONNECT_MS = 500;
/** Of the child's errors, for whoever has to say why it ended. */
export const STDERR_TAIL_CHARS = 4096;

/** How many calls a window takes at once, and how long it may wait for the first. */
export const MACHINE_GATEWAY_CALL_POLICY = Object.freeze({ relayBatchItems: 16, queuedBatches: 4, waitMs: 30_000 });

/** An id that an event of the gateway may carry. */
export const MAX_CALL_ID_LENGTH = 128;

/** One attempt has one route; a person watches few at a time. */
export const ATTEMPT_ROUTE_LIMITS = Object.freeze({ waitMs: 30_000, calls: 8, routes: 16 });

/** Of one machine: a key is a profile's digest, and changes only with the package. */
export const MAX_JOURNAL_KEYS = 16;
export const MAX_JOURNAL_BYTES = 64 * 1024;
