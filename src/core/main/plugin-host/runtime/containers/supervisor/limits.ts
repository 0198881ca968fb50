/** A start takes about a second on a busy machine. */
export const PLUGIN_CONTAINER_READY_TIMEOUT_MS = 15_000;
/** A window that stays silent for this long counts as busy. */
export const PLUGIN_CONTAINER_IDLE_ANSWER_MS = 2000;
/** How long a session's control port stays open for the window to read why the session ended. */
export const PLUGIN_CONTAINER_TERMINAL_DELIVERY_MS = 10_000;
/** A container's lanes close a little before the shell or the loader says why. */
export const PLUGIN_CONTAINER_REASON_WAIT_MS = 2000;
export const PLUGIN_CONTAINER_ERROR_LENGTH = 2000;
