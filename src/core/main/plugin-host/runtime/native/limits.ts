/** Services, native runs and children together. An installation counts in each window by itself. */
export const PLUGIN_PROCESS_QUOTA = { perInstallation: 32, perApplication: 128 } as const;

/** A command's input is held whole and written at once. */
export const MAX_PROCESS_EXEC_STDIN_BYTES = 4 * 1024 * 1024;

/** Below the time after which a window takes a call for lost. */
export const PLUGIN_NATIVE_PROCESS_WATCH_MS = 25_000;
/** A process that takes no input for so long isn't reading any. */
export const WRITE_DEADLINE_MS = 20_000;
/** Of one installation in one window: ended processes that can still be asked how they ended. */
export const MAX_ENDED_PROCESSES = 64;

/** For an operation that declares no grace of its own. */
export const DEFAULT_STOP_GRACE_MS = 750;
export const FORCED_KILL_JOIN_MS = 3000;

/** The window opens the terminal right after it has the token. */
export const SIGNED_TERMINAL_LAUNCH_TTL_MS = 60_000;
export const MAX_SIGNED_TERMINAL_LAUNCHES = 64;

/** Characters from the start of a path by which a system location is known. */
export const SYSTEM_LOOKAHEAD = 64;
/** Longer than any path, so that only a line without blanks is ever cut by force. */
export const ROOTED_STREAM_HOLD_CHARS = 8192;
export const MAX_FOLD_DEPTH = 64;

export const NATIVE_STREAM_PROJECTION_LIMITS = { objectBytes: 1024 * 1024 } as const;

/** Of a Docker context's metadata, or of one kubeconfig file with its certificates. */
export const MAX_ENTITY_SOURCE_BYTES = 4 * 1024 * 1024;
export const MAX_KUBECONFIG_ALIASES = 64;
export const MAX_COMPOSE_LISTING_LENGTH = 1024 * 1024;
export const COMPOSE_LISTING_TIMEOUT_MS = 20_000;

/** A program in a pseudo-terminal needs a moment to draw its prompt, and to see typed text before its Enter. */
export const PTY_PROBE_DEFAULTS = {
  inputDelayMs: 500,
  submitDelayMs: 50,
  captureMs: 3000,
  cols: 120,
  rows: 40,
} as const;
export const MAX_PTY_PROBE_CHARS = 1024 * 1024;
