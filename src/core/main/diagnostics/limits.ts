/** More plugins than anybody runs; with their events they stay well below the size of a bundle. */
export const DIAG_DEFAULT_MAX_PLUGINS = 128;
export const DIAG_DEFAULT_MAX_EVENTS_PER_PLUGIN = 200;

/** A plugin in a loop must not push the host's own events out of the bundle within moments. */
export const RATE_LIMIT_WINDOW_MS = 10_000;
export const RATE_LIMIT_MAX_EVENTS = 100;
