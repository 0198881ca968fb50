export const TEST_WORKFLOW_CONTRACT_VERSION = 1;

// A selector becomes one argument of a process, after escaping.
export const MAX_TEST_SELECTOR_CHARS = 2048;
export const MAX_TEST_NAME_CHARS = 1024;
export const MAX_TEST_RUN_ID_CHARS = 128;
export const MAX_TEST_WORKSPACE_ID_CHARS = 512;
export const MAX_TEST_REVISION_CHARS = 256;
export const MAX_TEST_EXECUTABLE_CHARS = 4096;
export const MAX_TEST_ROOT_CHARS = 4096;
/** A window with more tests in one file sends the first ones. */
export const MAX_TEST_PREPARE_CANDIDATES = 512;
export const MAX_TEST_REPEAT_SEED = 2 ** 31 - 1;
export const MAX_TEST_REPEAT_PARALLELISM = 8;
/** Ten thousand failures with their stacks fit. */
export const MAX_TEST_REPORT_BYTES = 32 * 1024 * 1024;
/** More documents than anybody keeps open. */
export const MAX_COVERAGE_SOURCE_PATHS = 1024;

// A result goes to the window whole, and stays in its history.
export const MAX_TEST_RESULT_NODES = 100_000;
export const MAX_TEST_RESULT_DEPTH = 32;
export const MAX_TEST_NODE_ID_CHARS = 128;
export const MAX_TEST_MESSAGE_CHARS = 16 * 1024;
export const MAX_TEST_OUTPUT_CHARS = 64 * 1024;
export const MAX_TEST_STACK_FRAMES = 64;
export const MAX_TEST_FRAME_CHARS = 1024;
export const MAX_TEST_NOTE_CHARS = 512;
export const MAX_TEST_ARTIFACTS = 64;
export const MAX_TEST_ARTIFACT_NAME_CHARS = 256;

/** An agent's record holds a test file twice at most; `history` counts the runs that a window remembers. */
export const IDE_TESTING_LIMITS = {
  bytes: 256 * 1024,
  generatedBytes: 64 * 1024,
  tests: 256,
  mutations: 32,
  history: 64,
} as const;
