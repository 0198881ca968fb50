/**
 * A file younger than this may change again without getting a new time: some file systems count in
 * steps of two seconds. Until then its text is compared as well.
 */
export const SETTINGS_MTIME_GRANULARITY_MS = 2000;

/** How often files that people edit by hand are looked at, for changes that no watched folder tells of. */
export const SETTINGS_WATCH_INTERVAL_MS = 5000;

/** An editor may empty a file before it writes the new text. */
export const SETTINGS_SETTLE_MS = 100;
