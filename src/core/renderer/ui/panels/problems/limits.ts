/** Steps of a projection in one slice, unless its time is up before. */
export const STEPS_PER_SLICE = 128;
/** Heights until a row has been measured; the style sheet draws them so. */
export const HEADER_HEIGHT_PX = 24;
export const ENTRY_HEIGHT_PX = 32;
/** Rows kept in the page above and below those in sight. */
export const OVERSCAN_ROWS = 8;
/** Of a list that has no height yet. */
export const ASSUMED_LIST_HEIGHT_PX = 400;
/** A smaller difference is rounding. */
export const HEIGHT_TOLERANCE_PX = 0.5;
