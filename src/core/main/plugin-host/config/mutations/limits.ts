/** A person reads a short list of entries in this time. */
export const CONFIG_TARGET_PLAN_TTL_MS = 10 * 60 * 1000;

/** The latest refusals tell why a plugin's change fails. */
export const MAX_CONFIG_TARGET_DIAGNOSTICS = 256;

/** A late answer to an older plan hears that there is none. */
export const MAX_EXPIRED_CONFIG_PLANS = 256;
