/**
 * Steps that an apply journals one by one. In a longer apply each write of the journal, which holds all steps, stands
 * for several of them: otherwise its work would grow with the square of their number.
 */
export const JOURNALED_STEPS = 200;

/** Of the files that somebody else has changed during an apply. */
export const NAMED_FILES = 5;
