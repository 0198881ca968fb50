/** Two texts up to this many units together are compared line by line within a blink; longer ones take too long. */
export const LINE_CHANGES_UNITS = 16_777_216;

/** In longer texts names are looked for on request only: all that the text declares would be sorted after every pause. */
export const COMPLETE_WHILE_TYPING_UNITS = 2_000_000;
