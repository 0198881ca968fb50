/** What one profile may hold, for parsers, presentation and viewer alike. */
export const PROFILE_VIEW_LIMITS = Object.freeze({
  /** As a file, and again once it is unpacked. */
  bytes: 96 * 1024 * 1024,
  samples: 2_000_000,
  /** A worker can't post a tree that is a thousand levels deep. */
  depth: 512,
  /** Frames, summed over all stacks. */
  stackEntries: 30_000_000,
  nodes: 2_000_000,
  edges: 10_000_000,
});

/** Steps of the search for dominators: a graph built to be slow is refused instead of holding the worker. */
export const MAX_DOMINATOR_STEPS = 20_000_000;
export const MAX_SPEEDSCOPE_PROFILES = 256;
