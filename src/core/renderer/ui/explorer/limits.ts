/** The height of a row in the style sheet: rows out of sight are counted with it. */
export const TREE_ROW_HEIGHT_PX = 24;
/** Rows drawn beyond each edge, so that a turn of the wheel finds them there. */
export const TREE_OVERSCAN_ROWS = 10;
/** Rows drawn while the tree has no height yet. */
export const TREE_FALLBACK_VIEWPORT_ROWS = 40;

/** Entries of a large folder shown before the others are sorted: more than any screen has rows. */
export const FIRST_ENTRIES = 250;

/** Folder listings kept, also of closed folders. */
export const TREE_DIRECTORY_CACHE_LIMIT = 4096;
/** Enough to hide the way to the disk, few enough to leave the host to others. */
export const TREE_READ_CONCURRENCY = 8;
/** Folders that "expand all" opens in one go: a project's own, not all that its tools ever stored. */
export const EXPAND_ALL_MAX_DIRS = 1000;
/** Steps between two looks at the clock's slice; the time of a slice is bounded all the same. */
export const REFRESH_SLICE_STEPS = 4096;
export const LISTING_SLICE_STEPS = 256;
/** A row, or an entry of a listing, is far cheaper than a look at the clock. */
export const ROWS_PER_STEP = 64;
export const ENTRIES_PER_STEP = 64;
/** Changes on disk come in bursts. */
export const RECONCILE_DELAY_MS = 100;

/** A pause in typing after which the search starts. */
export const SEARCH_DELAY_MS = 250;
/** A pause after which a typed letter begins a new name. */
export const TYPE_AHEAD_MS = 800;

/** A press that moves less is a click. */
export const DRAG_THRESHOLD_PX = 5;
/** Where the label of a drag stands beside the pointer. */
export const DRAG_PREVIEW_OFFSET_PX = 14;
/** Numbered names tried for a pasted entry. */
export const MAX_NUMBERED_NAMES = 99;
