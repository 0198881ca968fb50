/** One step of a growing selection waits this long for the grammar; then what has been read so far must do. */
export const SELECTION_PARSE_MS = 50;
