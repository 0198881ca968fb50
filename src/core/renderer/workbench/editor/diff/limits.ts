/** Ceilings of comparing in workers. One comparison never takes more than it reserved. */
export const DIFF_COMPUTE_LIMITS = Object.freeze({
  /** UTF-16 code units of both texts together: 32 MB of text to hand over. */
  inputCodeUnits: 16_777_216,
  /** Lines of each text, and rows of a result: 7 MB of packed cells. */
  rows: 250_000,
  /** Comparisons held at once, waiting ones included; a restored session opens many diff tabs. */
  jobs: 32,
  /** Memory reserved for all comparisons held at once. */
  reservedBytes: 67_108_864,
  /** Workers alive at once: enough to answer beside one slow comparison. */
  workers: 2,
  /** A person who waited this long is told so. */
  timeoutMs: 20_000,
});

/** Rows built above and below the view, so that a scroll step shows no gap. */
export const DIFF_OVERSCAN_ROWS = 8;

/** Characters shown of one line. Nobody reads on, and laying out megabytes in one line takes seconds. */
export const MAX_SHOWN_UNITS = 10_000;

/** Two lines up to this many characters together are compared word by word as they come into view. */
export const MAX_WORDWISE_UNITS = 2_000;
