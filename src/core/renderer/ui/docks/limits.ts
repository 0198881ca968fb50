/** The pointer may leave a flyout for a moment on its way along it. */
export const FLYOUT_CLOSE_DELAY_MS = 250;
/** A press that moves less is a click. */
export const ICON_DRAG_THRESHOLD_PX = 5;
/** One press of an arrow key on a panel's edge. */
export const RESIZE_KEY_STEP_PX = 24;
/** Narrower panels cut every name. */
export const MIN_SIDEBAR_PX = 180;
export const MIN_RIGHTPANEL_PX = 180;
/** Each starts a plugin that nobody has asked for yet. On a machine that is never idle they wait no longer than this. */
export const PANEL_PREWARM_LIMITS = Object.freeze({ panels: 3, idleWaitMs: 5000 });
