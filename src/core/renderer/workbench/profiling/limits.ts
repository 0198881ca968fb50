/** Twice what the largest profile that is admitted takes on a slow machine. */
export const PROFILE_PARSE_TIMEOUT_MS = 20_000;
export const PROFILE_PAGE_ROWS = 200;
export const MAX_RETAINING_PATH_ENTRIES = 256;
/** Of the graph's width: a narrower box would be less than a pixel. It shows when its caller is zoomed into. */
export const MIN_FLAME_SHARE = 0.0004;
/** A narrower box has no room for letters, and is no stop of the Tab key. */
export const MIN_LABELLED_FLAME_SHARE = 0.025;
/** More elements than these make scrolling slow. The deepest levels give way. */
export const MAX_FLAME_BOXES = 15_000;
