/** In longer texts names are looked for on request only: all that the text declares would be sorted after every pause. */
export const COMPLETE_WHILE_TYPING_UNITS = 2_000_000;
