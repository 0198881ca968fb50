/** Twice the command blocks that a terminal keeps, so that each of them still knows its folder. */
export const MAX_TERMINAL_LOCATION_HANDLES_PER_SESSION = 1024;

/** UTF-16 units of a session's id, and of the name of another machine. */
export const MAX_LOCATION_NAME_CHARS = 512;

/** Enough to reach a slow machine, and short enough for a hover. */
export const TERMINAL_REMOTE_READ_TIMEOUT_MS = 10_000;
