export { MAX_DOCUMENT_SYMBOLS, MAX_SYMBOL_DEPTH } from '#core/shared/lsp/packed-symbols.ts';

/** Symbols are asked for again once the typing has paused this long. */
export const SYMBOL_REFRESH_DELAY_MS = 350;
/** Of a name and of a detail: servers name a callback by its whole text. */
export const MAX_SYMBOL_NAME_LENGTH = 300;
/** The steps of any work on symbols between two pauses. */
export const SYMBOL_SLICE_STEPS = 128;
