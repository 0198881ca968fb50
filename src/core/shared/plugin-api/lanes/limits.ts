export const PLUGIN_HEARTBEAT_INTERVAL_MS = 5000;
/** How long a heartbeat may stay unanswered, and how long an idle worker then has to recover. */
export const PLUGIN_HEARTBEAT_DEADLINE_MS = 15_000;
/** How long a host's call without an earlier deadline waits for a slot for its reply. */
export const PLUGIN_LANE_RESERVE_WAIT_MS = 30_000;
