/** Of one Zuzu session: the agents whose records are read. */
export const ZUZU_AGENT_LIMIT = 64;
/** The tool writes its record of a turn a little after the turn's end. */
export const ZUZU_TURN_USAGE_DELAYS_MS: readonly number[] = [250, 1000, 3000];

/** Of one search for Codex's records. */
export const CODEX_ROLLOUT_DAY_LIMIT = 90;
export const CODEX_ROLLOUT_CANDIDATE_LIMIT = 64;
