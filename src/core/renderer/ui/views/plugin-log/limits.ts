/** Lines that the log keeps of all plugins together. */
export const MAX_ENTRIES = 1000;
export const MAX_TEXT_LENGTH = 4000;
export const MAX_PLUGIN_ID_LENGTH = 120;
/** Nearer to the end the view follows new lines. */
export const FOLLOW_DISTANCE_PX = 24;
