/** Of one plugin, of all kinds together. */
export const MAX_VIEWS = 128;

/** Time for a first drawing that has to ask the host for something, on a busy machine. */
export const PLUGIN_VIEW_MOUNT_DEADLINE_MS = 15_000;

/** As long as a gesture lasts. It stands still while the plugin waits for the answer to a dialog. */
export const VIEW_EVENT_DEADLINE_MS = 30_000;

/** A plugin that is so far behind hears no more, so that its lane keeps room for other calls. */
export const MAX_PENDING_VIEW_EVENTS = 256;

/** A plugin's part of a save. After it the tab stays unsaved, and the person is told. */
export const SAVE_TIMEOUT_MS = 15_000;
