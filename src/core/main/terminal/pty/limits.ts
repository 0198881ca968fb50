/** Time that a stopped terminal has to report its end, and that all have together when the application ends. */
export const PTY_STOP_DEADLINE_MS = 5000;

/** A shell that was hung up stores its history and ends its jobs; one that still runs after this is killed. */
export const PTY_FORCE_KILL_AFTER_MS = 2000;

/** How soon a program that takes no input is tried again: no person notices so short a wait. */
export const INPUT_RETRY_MS = 10;

/** The system tells a program's end a moment after it closed its terminal. */
export const INPUT_LOSS_GRACE_MS = 1000;

/** After a program's end, the time without output after which nothing of it can be left in the system. */
export const TRAILING_SILENCE_MS = 200;

/**
 * Output still read after a program's end, in UTF-16 units: more than the system holds back. What
 * comes later is written by others whom the program left behind.
 */
export const TRAILING_OUTPUT_UNITS = 262_144;

/** The size of one message of a terminal's helper process, in UTF-16 units and in UTF-8 bytes. */
export const PTY_HELPER_FRAME_CHARS = 65_536;
export const PTY_HELPER_FRAME_BYTES = 3 * PTY_HELPER_FRAME_CHARS;

/** Output that the helper sends ahead of the host's acknowledgements before the program must wait. */
export const PTY_HELPER_AHEAD_CHARS = 4 * PTY_HELPER_FRAME_CHARS;

/** A terminal that writes so much although it was held back would fill the helper's memory, and is ended. */
export const PTY_HELPER_BUDGET_CHARS = 16 * PTY_HELPER_AHEAD_CHARS;

/** How often the host looks whether a process that should be gone still exists. */
export const EXIT_PROBE_MS = 25;

/** Events of a shell kept for a window that has not attached: some forty commands typed ahead. */
export const MAX_TERMINAL_CONTROL_BUFFERED_EVENTS = 256;
