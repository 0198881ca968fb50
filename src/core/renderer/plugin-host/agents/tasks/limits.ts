export const AGENT_TASK_ATTEMPT_LIMITS = Object.freeze({ perConsumer: 16, perWindow: 64 });

export const AGENT_TASK_START_LIMITS = Object.freeze({
  perWindow: 64,
  /** From the click to the provider's start. */
  grantTtlMs: 60_000,
  /** From the admitted attempt to the launch of its program. */
  launchTtlMs: 60_000,
});

/** How long a plugin may take from one page of a list to the next. */
export const SNAPSHOT_TTL_MS = 60_000;
export const SNAPSHOTS_PER_PLUGIN = 8;

export const STORE_RETRIES = 8;
