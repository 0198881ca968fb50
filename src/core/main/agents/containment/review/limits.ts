/** Equal lines shown on either side of a difference. */
export const CONTEXT_LINES = 3;

/** Changes that the question before an apply names one by one. */
export const VISIBLE_REVIEW_ITEMS = 20;
