/** An owner is one package in one window. Each listener is a process, so these stay below the process quota. */
export const CEILINGS = {
  live: { perOwner: 16, perApplication: 64, applicationSingletons: 4 },
  starting: { perOwner: 8, perApplication: 32 },
  terminal: { perOwner: 32, perApplication: 256 },
} as const;

/** Ended listeners only serve the counts of a support report. */
export const TERMINAL_TTL_MS = 10 * 60_000;
export const MAX_LISTENER_CLOSURE_RECORDS = 256;

/** On loopback a connection is made or refused at once. */
export const DEFAULT_PROBE_TIMEOUT_MS = 500;
