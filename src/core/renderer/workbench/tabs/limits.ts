/** More groups than this are too narrow to read on any screen. */
export const MAX_GROUPS = 9;

/** The least width of a column: some forty characters of code. */
export const MIN_COLUMN_PX = 200;

/** The least height of a group: its tab bar and a few lines. */
export const MIN_GROUP_PX = 120;

/** A press that moves less is a click. */
export const DRAG_THRESHOLD_PX = 5;

/** How near its ends a tab bar scrolls while a tab is dragged over it, and how far with each move. */
export const DRAG_SCROLL_ZONE_PX = 28;
export const DRAG_SCROLL_STEP_PX = 12;

/** The part of a group's content at each side where a dropped tab makes a new group. */
export const SPLIT_ZONE = 0.25;

/** How far an arrow key moves a divider. */
export const DIVIDER_KEY_STEP_PX = 24;
