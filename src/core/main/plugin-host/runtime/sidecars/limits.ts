export const DEFAULT_TOKEN_ENV_VAR = 'VORN_SIDECAR_TOKEN';
/** What an agent presents to the gateway of its attempt. */
export const GATEWAY_TOKEN_ENV_VAR = 'VORN_TASK_GATEWAY_TOKEN';

/** The most that a plugin may ask for: a runtime can take seconds to start on a busy machine. */
export const DEFAULT_TIMEOUT_MS = 5000;
export const DEFAULT_POLL_INTERVAL_MS = 25;
export const MAX_PROBE_TIMEOUT_MS = 2000;
/** A handshake holds a name, a version and a few flags. */
export const DEFAULT_MAX_HANDSHAKE_BYTES = 64 * 1024;
export const MAX_HANDSHAKE_CAPABILITIES = 16;

/** Characters in which an endpoint line is looked for. None is nearly so long. */
export const SCAN_WINDOW_BYTES = 4096;
export const MAX_HELD_BYTES = 4096;

/** Characters of one output event, so that other events get through between two. */
export const MAX_CHUNK = 64 * 1024;

/** An answer reaches its plugin as one text. */
export const MAX_SIDECAR_RESPONSE_BYTES = 8 * 1024 * 1024;
/** Of one sidecar, each with its connection. */
export const MAX_SIDECAR_REQUESTS = 64;
/** Secrets of past calls that are still hidden in a sidecar's output, beside those that it is known to keep. */
export const MAX_REMEMBERED_SECRETS = 256;

/** Time that a stopped service gets to end by itself, and the system to end it by force. */
export const KILL_GRACE_MS = 1500;
export const KILL_CONFIRM_MS = 3000;

/** No file of a package is larger. */
export const MAX_SCRIPT_BYTES = 256 * 1024 * 1024;
export const HASH_CHUNK_BYTES = 1024 * 1024;
export const MAX_PROC_CMDLINE_BYTES = 64 * 1024;
