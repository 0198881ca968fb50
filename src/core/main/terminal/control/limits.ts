import { MAX_TERMINAL_PATH_CHARS } from '#contracts/shared/terminal/locations.ts';

/** UTF-16 units of a command line and of the line being typed. The shells' scripts cut at one more. */
export const MAX_COMMAND_CHARS = 8192;
export const MAX_INPUT_CHARS = 8192;
export const MAX_LOCATION_CHARS = MAX_TERMINAL_PATH_CHARS;

/** JSON takes up to six bytes for a unit of the longest text; the rest is room for the envelope. */
export const MAX_TERMINAL_CONTROL_FRAME_BYTES = 65_536;

/** Used tokens that are remembered. An older one can't be told from a fresh one, which does no harm. */
export const MAX_REPLAY_BARRIERS = 1024;

/** What macOS takes, the stricter of the systems. */
export const MAX_UNIX_SOCKET_PATH_BYTES = 103;

export const MAX_CONTROL_TIMEOUT_MS = 60_000;

/** Longer than any handshake may take, so that a directory whose shell is still starting stays. */
export const ABANDONED_WITHOUT_FIFO_MS = 5 * 60_000;

/** Time for a shell that found a FIFO just before it was removed to open it too. */
export const FIFO_RELEASE_MS = 100;

/** Ctrl+C empties a terminal's buffers, and may take a marker along: one not seen by then is printed again. */
export const MARKER_REPEAT_MS = 500;

/** How soon a terminal that takes no output is tried again. */
export const MARKER_RETRY_MS = 5;
