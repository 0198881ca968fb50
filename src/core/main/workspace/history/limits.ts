/** Larger files are data or logs: their versions would push everything else out of the history. */
export const MAX_LOCAL_HISTORY_SNAPSHOT_BYTES = 4 * 1024 * 1024;

/** How long a preview of a restoration may be confirmed. */
export const RESTORATION_TOKEN_MS = 10 * 60 * 1000;

/** Open previews of one window; an older one is forgotten. */
export const MAX_RESTORATION_TOKENS = 16;
