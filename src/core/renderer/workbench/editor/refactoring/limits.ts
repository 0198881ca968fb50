import { MAX_TEXT_FILE_BYTES } from '#contracts/shared/files/limits.ts';

/** The largest edit that a person can review and the window can hold. */
export const MAX_WORKSPACE_EDIT_FILES = 2000;
export const MAX_WORKSPACE_EDIT_CHANGES = 50_000;

/** Texts that one review holds, at two bytes for each unit. */
export const MAX_BASELINE_BYTES = MAX_TEXT_FILE_BYTES;

/** Refactorings that can be taken back. */
export const MAX_REFACTORING_RECORDS = 20;

/** An edit keeps its texts from before and after, so whatever can be reviewed can also be taken back. */
export const MAX_REFACTORING_HISTORY_BYTES = 2 * MAX_BASELINE_BYTES;

/** A language server that asked for an edit waits for the answer, and gives up a little later. */
export const SERVER_REVIEW_DEADLINE_MS = 25_000;

/** The longest piece of text that the list of changes shows. */
export const EXCERPT_CHARS = 120;

/** What goes and what comes, as far as both fit into a row of the narrowest panel. */
export const WHOLE_WORDS_CHARS = 16;

/** Up to this many changes every file starts open: they can be looked through at a glance. */
export const EXPAND_ALL_LIMIT = 100;

/** Unchanged lines shown on each side of a changed one. */
export const DIFF_CONTEXT = 3;

/** Lines drawn for one file; whoever wants to see the rest looks at its changes one by one. */
export const MAX_SHOWN_LINES = 500;

/** Files put back between two notices of how far an undo is. */
export const STEPS_PER_NOTICE = 100;

/** Lines above and below the view that a request for what is in view covers too: a little scrolling asks nothing. */
export const VIEWPORT_MARGIN_LINES = 50;
