/** How long thumbs stay after the last activity. */
export const HIDE_DELAY = 1000;
/** The shortest thumb that a pointer still finds easily. */
export const MIN_THUMB = 28;
/** The gap between a thumb and the element's edge. */
export const EDGE = 2;
/** What stays free at the end of each track where both axes scroll, so that the thumbs never cross. */
export const CORNER = 4 * EDGE;
/** A frame reads the geometry again only if the last reading is this old: an event may just have read it. */
export const FRAME_SLACK_MS = 8;
/** How often thumbs look after an element that rests. It may grow without an event, as while one types in it. */
export const CALM_MS = 100;
/** The least time between two sweeps for removed elements. */
export const PRUNE_INTERVAL_MS = 500;
/** A narrower or lower element has no room for thumbs. */
export const MIN_ELEMENT = 8;
/** In a lower element, such as a tab bar, a thumb of the usual size would lie on the text. */
export const LOW_ELEMENT = 48;
/** Rounding makes content that fits look one pixel too long. */
export const MIN_OVERFLOW = 1;
