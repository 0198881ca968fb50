/** Symbols are asked for again once the typing has paused this long. */
export const SYMBOL_REFRESH_DELAY_MS = 350;
/** Of one answer. A generated file may have more, which nobody reads in a list. */
export const MAX_DOCUMENT_SYMBOLS = 20_000;
/** Bounds every recursion over a tree, and every chain. */
export const MAX_SYMBOL_DEPTH = 32;
/** Of a name and of a detail: servers name a callback by its whole text. */
export const MAX_SYMBOL_NAME_LENGTH = 300;
/** The steps of any work on symbols between two pauses. */
export const SYMBOL_SLICE_STEPS = 128;
