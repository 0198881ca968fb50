/** Two texts up to this many units together are compared line by line within a blink; longer ones take too long. */
export const LINE_CHANGES_UNITS = 16_777_216;
