/** A tick that comes this many intervals late follows a sleep or a stall of the host, which is no container's fault. */
export const SUSPEND_FACTOR = 5;
export const MESSAGE_LIMIT = 512;
/** The diagnostics that are kept for the capacity view. */
export const PLUGIN_CONTAINER_WATCHDOG_RECENT = 32;
