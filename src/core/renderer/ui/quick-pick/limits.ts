/** Nobody scrolls further: they type another letter. */
export const MAX_QUICK_PICK_ITEMS = 500;
/** Characters ranked between two steps. */
export const WORK_PER_STEP = 1024;
/** Steps in one slice of a ranking, unless its time is up before. */
export const STEPS_PER_SLICE = 128;
/** How far PageUp and PageDown move the highlight. */
export const PAGE_ITEMS = 10;
/** What a match in the label is worth before one in the description. */
export const LABEL_BONUS = 20;
/** Rows kept in the page above and below those in sight. */
export const OVERSCAN_ROWS = 4;
/** Heights until a row has been measured; the style sheet draws them so. */
export const ESTIMATED_HEIGHT = { group: 22, item: 27, itemWithDetail: 42, list: 320 } as const;
