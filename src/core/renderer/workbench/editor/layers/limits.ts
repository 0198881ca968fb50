/** One for each kind. */
export const MAX_CODE_LAYERS = 6;

/** Entries of one layer, counted before the invalid ones are dropped. */
export const MAX_LAYER_ENTRIES = 2_000;

/** Tints of one editor over all its layers: they are made at once, with each push. */
export const MAX_TINTED_LINES = 20_000;
