/** As many as the host discovers. */
export const MAX_MODEL_FILES = 512;
export const MAX_LISTED_CANDIDATES = 512;
export const MAX_FAILED_TESTS = 4096;
/** The runs that the results panel offers. */
export const MAX_RUN_HISTORY = 20;

// A scan runs in one piece on the window's thread. A generated file of ten thousand tests fits.
export const MAX_TEST_DISCOVERY_SOURCE_BYTES = 2 * 1024 * 1024;
export const MAX_TEST_DISCOVERY_LINES = 100_000;
export const MAX_TEST_DISCOVERY_LINE_CHARS = 16_384;
export const MAX_TEST_DISCOVERY_CANDIDATES = 16_384;
export const MAX_GUTTER_CANDIDATES = MAX_TEST_DISCOVERY_CANDIDATES;

export const ADMISSION_SLICE_STEPS = 1024;
export const COLLECTION_SLICE_STEPS = 128;
/** A step of the tree is one node; the task's time budget ends a slice earlier on a slow machine. */
export const TREE_SLICE_STEPS = 4096;

/** "Save all" gives one run. */
export const CONTINUOUS_DELAY_MS = 300;
/** A pause in typing, after which a file's marks come back. */
export const MARK_DELAY_MS = 300;
/** A change of branches tells of its files in several batches. */
export const DISCOVERY_DELAY_MS = 1000;

/** Small enough for an agent to read whole. */
export const TEST_FAILURE_HANDOFF_LIMITS = { maxFailures: 100, maxRequestBytes: 256 * 1024 } as const;
export const FAILURE_TEXT_CHARS = { suite: 512, name: 512, message: 4096, output: 4096 } as const;
