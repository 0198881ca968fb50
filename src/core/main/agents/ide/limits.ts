const MIB = 1024 * 1024;

/** What a search for references may read, to prove that its answer is complete. */
export const IDE_REFERENCE_WARMUP = Object.freeze({
  scannedBytes: 64 * MIB,
  /** Each is opened in a language server. */
  documents: 256,
});
export const IDE_PROJECT_WALK_ENTRIES = 100_000;
/** One for each language of the project. */
export const MAX_PROVIDER_DOCUMENTS = 24;

/** Packages, caches and build results: no sources of the project's own. */
export const SKIP_DIRECTORIES: ReadonlySet<string> = new Set([
  'node_modules',
  'bower_components',
  'vendor',
  'dist',
  'build',
  'out',
  'target',
  'coverage',
  'venv',
  '__pycache__',
]);

/** Calls of one attempt. An agent that loops is stopped, a long refactoring is not. */
export const MAX_ATTEMPT_CALLS = 5_000;
/** Calls and checks of one window at a time. */
export const MAX_RUNNING_CALLS = 32;

/** More are a suite that nobody wants to run for each change. */
export const MAX_CHECKED_TEST_FILES = 32;
export const SNAPSHOT_TASK_TIMEOUT_MS = 5 * 60_000;
/** UTF-16 units of a program's output that an agent gets. */
export const TASK_OUTPUT_CHARS = 16 * 1024;
export const PROFILER_TOOL_BYTES = 64 * MIB;
/** Measurements of each side of a benchmark. With them chance explains a clear difference in one case of 3,432. */
export const BENCHMARK_RUNS = 7;
/** Of one generated test. Each is a run of that test. */
export const MAX_TRIED_MUTATIONS = 8;
