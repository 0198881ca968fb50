/** The workbench needs room for one panel beside an editor of about 60 columns. */
export const MIN_WINDOW_SIZE = { width: 640, height: 420 };

/** Fits on a 1366 × 768 screen with a task bar; larger screens restore what the person chose. */
export const DEFAULT_WINDOW_SIZE = { width: 1280, height: 720 };

/** No display wall is wider; a larger figure comes from a damaged file. */
export const MAX_WINDOW_DIMENSION = 32_768;

/** Displays can lie left of or above the primary one, but never this far away. */
export const MAX_ABSOLUTE_COORDINATE = 131_072;

/** A moved or resized window is saved once it rests this long. */
export const WINDOW_STATE_DELAY_MS = 300;

/**
 * How long a page may stay silent after a close request before the person is asked whether to wait.
 * A page that lays out a file of 100 MB is silent for a few seconds without being lost.
 */
export const CLOSE_ANSWER_TIMEOUT_MS = 15_000;

/** Terminals get 5 s to stop and killed trees 2 s to disappear; a few seconds more for the rest. */
export const SHUTDOWN_SETTLE_TIMEOUT_MS = 12_000;

/** The window state holds five figures; a larger file is something else. */
export const MAX_WINDOW_STATE_BYTES = 64 * 1024;
