/** The browser closes a page that doesn't answer in about half a second; a busy machine takes several times that. */
export const PLUGIN_CONTENTS_CLOSE_GRACE_MS = 3_000;

/** Long enough for the watchdog to miss a ping and to act on it. */
export const PLUGIN_CONTAINER_SMOKE_STALL_MS = 60_000;
export const PLUGIN_CONTAINER_SMOKE_STALL_WORLD = 'container-stall';
