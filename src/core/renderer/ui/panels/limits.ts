/** Room for the tabs and one row of content. */
export const MIN_BOTTOM_PANEL_PX = 90;
