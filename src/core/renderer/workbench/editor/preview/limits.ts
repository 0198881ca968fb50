import { MAX_TEXT_FILE_BYTES } from '#contracts/shared/files/limits.ts';

/** Cost of one render, and the markup it may produce in bytes: what a text file may be. */
export const MARKDOWN_RENDER_BUDGET = MAX_TEXT_FILE_BYTES;

/** Renders that run at once, over all previews of the window. */
export const MARKDOWN_RENDER_JOBS = 8;

/** A render that takes longer never ends, as far as a person can tell. */
export const MARKDOWN_RENDER_TIMEOUT_MS = 20_000;

/** Cut of an error's text in a worker's reply. */
export const MAX_ERROR_UNITS = 4_096;

/** Longest formula within a line: the search for its end must not cross a whole document. */
export const INLINE_FORMULA_UNITS = 4_096;

/** Most lines of a formula of its own. */
export const BLOCK_FORMULA_LINES = 256;

/** Longest formula that is typeset, and the most markup that one may become: it is laid out in one piece. */
export const FORMULA_UNITS = 16_384;
export const FORMULA_MARKUP_UNITS = 131_072;

/** Time for the formulas of a document, and for its code. What is left then is shown as it is written. */
export const FORMULAS_MS = 6_000;
export const HIGHLIGHTS_MS = 6_000;

/** Emphasis and links within each other: the page takes for ever to read thousands of them. */
export const INLINE_DEPTH = 32;

/** Largest size that a formula may ask for, in ems: more would leave the preview. */
export const FORMULA_SIZE_EMS = 50;

/** Macros that one formula may expand: more belongs to formulas made to hang. */
export const FORMULA_EXPANSIONS = 500;

/** A longer document shows its beginning first, while the whole is still being rendered. */
export const WHOLE_AT_ONCE_UNITS = 65_536;

/** The beginning that is shown first: some screens of text. */
export const FIRST_SHOWN_UNITS = 16_384;

/** Markup that is laid in before the page does anything else: the first screens. */
export const PROMPT_BYTES = 32_768;

/** Markup that is cleaned and laid in at once: half a screen of the document, and some milliseconds. */
export const STEP_BYTES = 4_096;

/** Markup that is laid out together. Room for what a person adds to it. */
export const PART_BYTES = 6_144;

/** A block of more markup is cut into runs: to lay out a table of thousands of rows would hold the page for seconds. */
export const LONG_BLOCK_UNITS = 16_384;

/** The same for a paragraph, where a cut shows as a line that ends early. A formula alone has thousands of units. */
export const LONG_TEXT_UNITS = 65_536;

/** Markup of one run. */
export const RUN_MARKUP_UNITS = 4_096;

/** A run that finds no good place to end by then ends anywhere in a text. */
export const LONGEST_RUN_UNITS = 16_384;

/** Markup that a preview draws. What follows would cost the page gigabytes. */
export const DRAWN_MARKUP_BYTES = 33_554_432;

/** Renders of one preview at once: one that hangs does not hold up the text after it. */
export const RENDERS_PER_PREVIEW = 2;

/** An image of a plugin's drawing that neither loaded nor failed by then is let go. */
export const FENCE_IMAGE_MS = 15_000;
