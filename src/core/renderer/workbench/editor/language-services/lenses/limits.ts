/** Lenses are the least urgent of all that follows an edit, and the dearest. */
export const CODE_LENS_REFRESH_DELAY_MS = 600;
/** Scrolling rests this long before what came into view is resolved. */
export const CODE_LENS_RESOLVE_DELAY_MS = 150;
/** About a screen of them. */
export const MAX_RESOLVES_PER_PASS = 24;
/** Longer files are generated, and a search for references in them takes seconds. */
export const MAX_CODE_LENS_DOCUMENT_LINES = 10_000;
/** Rows of one editor, and symbols of one file that get a count. */
export const MAX_CODE_LENS_LINES = 500;
/** Namespace, class, method: what lies deeper is local. */
export const MAX_REFERENCE_TARGET_DEPTH = 2;
export const MAX_ENTRY_SCAN_LINES = 5000;
export const MAX_ENTRY_POINTS = 8;
/** As in the style sheet. */
export const CODE_LENS_ROW_HEIGHT_PX = 18;
