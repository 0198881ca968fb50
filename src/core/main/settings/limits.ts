/**
 * A file younger than this may change again without getting a new time: some file systems count in
 * steps of two seconds. Until then its text is compared as well.
 */
export const SETTINGS_MTIME_GRANULARITY_MS = 2000;

/** How often files that people edit by hand are looked at. */
export const SETTINGS_WATCH_INTERVAL_MS = 1000;
