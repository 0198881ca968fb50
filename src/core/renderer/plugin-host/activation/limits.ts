/** Activations side by side. They mostly wait for other processes; one lane is kept for what a person asks for. */
export const MAX_ACTIVATION_LANES = 6;
/** Nested turns of one turn, their depth, and the readiness waits of one owner. */
export const MAX_NESTED_ACTIVATIONS = 16;

/** Code admissions ahead of demand. Each reads a whole package, so they stay out of the way of real work. */
export const PREPARATION_LANES = 2;
/** The person's first seconds in a window belong to them. */
export const PREWARM_SETTLE_MS = 3000;
export const PREWARM_IDLE_TIMEOUT_MS = 5000;

export const UNATTENDED_ACTIVATION_ATTEMPTS = 3;
/** Events that wait for one plugin's start: as many files as a person opens at once. */
export const MAX_PENDING_FIRST_EVENTS = 64;
/** The session's restore waits no longer for the plugins whose tabs come back; their tabs follow when they run. */
export const RESTORED_VIEW_WAIT_MS = 3000;

/** From here on the console is told. */
export const SLOW_ACTIVATION_MS = 1500;
export const SLOW_ACTIVATION_PER_PLUGIN_MS = 500;
export const SLOW_DEMAND_ACTIVATION_MS = 1500;
