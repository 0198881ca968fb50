/** The cursor rests this long before its name is marked; longer than the pause in which an edit reaches the servers. */
export const HIGHLIGHT_DELAY_MS = 250;
export const MAX_DOCUMENT_HIGHLIGHTS = 5000;

/** A larger file is not read to show some of its lines. */
export const MAX_NAVIGATION_FILE_BYTES = 8 * 1024 * 1024;
export const CONCURRENT_FILE_READS = 4;

/** Every row of these two lists is in the page. The References view takes longer ones. */
export const MAX_LISTED_LOCATIONS = 2000;
/** The height of a peek in lines of its editor. */
export const PEEK_LINES = 15;
export const MAX_LINE_TEXT = 200;

export const MAX_REFERENCE_HISTORY = 10;
export const MAX_REFERENCE_ENTRIES = 20_000;
/** What a row of a side view has room for around a name. */
export const PREVIEW_BEFORE = 20;
export const PREVIEW_AFTER = 100;
export const REFERENCE_SLICE_STEPS = 128;
/** Long lists of imported names take a line each. */
export const MAX_IMPORT_BLOCK_LINES = 60;

/** Of one level; each is a row in the page. */
export const MAX_HIERARCHY_ITEMS = 1000;
